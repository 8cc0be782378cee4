// A page that shows every component of the kit, an icon and a chart.
import { House } from "lucide-react";
import { useState } from "react";
import { Bar, BarChart } from "recharts";
import {
  Accordion,
  AccordionContent,
  AccordionItem,
  AccordionTrigger,
} from "@/components/ui/accordion";
import { Alert, AlertDescription, AlertTitle } from "@/components/ui/alert";
import { Avatar, AvatarFallback } from "@/components/ui/avatar";
import { Badge } from "@/components/ui/badge";
import { Button } from "@/components/ui/button";
import { Card, CardContent, CardHeader, CardTitle } from "@/components/ui/card";
import { Checkbox } from "@/components/ui/checkbox";
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from "@/components/ui/dialog";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "@/components/ui/dropdown-menu";
import { Input } from "@/components/ui/input";
import { Label } from "@/components/ui/label";
import { Progress } from "@/components/ui/progress";
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from "@/components/ui/select";
import { Separator } from "@/components/ui/separator";
import { Slider } from "@/components/ui/slider";
import { Switch } from "@/components/ui/switch";
import { Table, TableBody, TableCell, TableRow } from "@/components/ui/table";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "@/components/ui/tabs";
import { Textarea } from "@/components/ui/textarea";
import { Tooltip, TooltipContent, TooltipTrigger } from "@/components/ui/tooltip";

/**
 * The handlers of the inputs, the button, the menu and the select report through `say`, and the
 * alert at the top shows the latest report, so one line of text tells which of them last responded
 * and with what. Each report replaces the one before it. Typing "Bo" in the name field leaves
 * "name Bo", and ticking the checkbox then leaves "checkbox true". The slider reports through the
 * progress bar instead, and the dialog, tooltip, accordion and tabs by the content they reveal.
 */
export default function WholeKit() {
  // React shows this string as plain text, so the alert reads exactly this until the first report.
  // Its order matters where it stands unescaped in an inline script: `<!--` and the first
  // `<script>` make the HTML parser take the next `</script>` as text, and the last `<script>`
  // does so once more, so the script's real end tag wouldn't close it.
  const [said, say] = useState("<!-- <script> </script> <script>");
  // The slider takes a list with one number for each thumb, while the progress bar takes a single
  // number, hence `amount[0]`: both start at 40, and a move to 41 sets `[41]` and redraws both.
  // Without `setAmount` as its handler the thumb would stay at 40, since its value comes from
  // here.
  const [amount, setAmount] = useState([40]);
  // A select reports its item's `value`, not its label, so choosing "Tea" gives "drink tea". With
  // `asChild` the `Button` itself becomes the trigger, which avoids a button inside a button. The
  // chart has a fixed size and no animation, so its bars have their final height from the first
  // drawing.
  return (
    <Card className="m-4 max-w-xl">
      <CardHeader>
        <CardTitle>
          The kit <Badge>New</Badge>
        </CardTitle>
      </CardHeader>
      <CardContent className="space-y-3">
        <Alert>
          <House />
          <AlertTitle>Last</AlertTitle>
          <AlertDescription>{said}</AlertDescription>
        </Alert>
        <Label htmlFor="name">Name</Label>
        <Input id="name" onChange={(event) => say(`name ${event.target.value}`)} />
        <Textarea onChange={(event) => say(`text ${event.target.value}`)} />
        <div className="flex items-center gap-3">
          <Avatar>
            <AvatarFallback>AL</AvatarFallback>
          </Avatar>
          <Checkbox onCheckedChange={(on) => say(`checkbox ${on}`)} />
          <Switch onCheckedChange={(on) => say(`switch ${on}`)} />
          <Tooltip>
            <TooltipTrigger asChild>
              <Button onClick={() => say("pressed")}>
                <House /> Press
              </Button>
            </TooltipTrigger>
            <TooltipContent>A hint</TooltipContent>
          </Tooltip>
          <Dialog>
            <DialogTrigger asChild>
              <Button variant="outline">Open</Button>
            </DialogTrigger>
            <DialogContent>
              <DialogTitle>In a dialog</DialogTitle>
            </DialogContent>
          </Dialog>
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <Button variant="secondary" size="sm">
                Menu
              </Button>
            </DropdownMenuTrigger>
            <DropdownMenuContent>
              <DropdownMenuItem onSelect={() => say("copied")}>Copy</DropdownMenuItem>
            </DropdownMenuContent>
          </DropdownMenu>
        </div>
        <Select onValueChange={(drink) => say(`drink ${drink}`)}>
          <SelectTrigger>
            <SelectValue placeholder="Drink" />
          </SelectTrigger>
          <SelectContent>
            <SelectItem value="tea">Tea</SelectItem>
          </SelectContent>
        </Select>
        <Slider value={amount} onValueChange={setAmount} />
        <Progress value={amount[0]} />
        <Accordion type="single">
          <AccordionItem value="a">
            <AccordionTrigger>More</AccordionTrigger>
            <AccordionContent>Unfolded</AccordionContent>
          </AccordionItem>
        </Accordion>
        <Separator />
        <Tabs defaultValue="chart">
          <TabsList>
            <TabsTrigger value="chart">Chart</TabsTrigger>
            <TabsTrigger value="table">Table</TabsTrigger>
          </TabsList>
          <TabsContent value="chart">
            <BarChart width={300} height={80} data={[{ size: 1 }, { size: 2 }]}>
              <Bar dataKey="size" isAnimationActive={false} />
            </BarChart>
          </TabsContent>
          <TabsContent value="table">
            <Table>
              <TableBody>
                <TableRow>
                  <TableCell>A cell</TableCell>
                </TableRow>
              </TableBody>
            </Table>
          </TabsContent>
        </Tabs>
      </CardContent>
    </Card>
  );
}

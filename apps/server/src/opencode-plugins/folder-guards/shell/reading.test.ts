/*
 * Feeds whole shell commands to readCommand and checks the sets of paths that come back. Most
 * cases are rows of tables that pair a command with what it should yield. A Linux or a Windows
 * shell, defined once and shared, supplies the folder, home and variables from which full paths
 * are worked out. Lists of named paths, and the commands that take nothing away, are compared
 * exactly; the other checks look for particular paths and ignore further entries.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { readCommand } from "./reading.ts";

const linux = { folder: "/chat", home: "/home/m", env: { X: "/xval" }, windows: false };
/**
 * USERPROFILE is not in env, yet "%USERPROFILE%\a.txt" must still resolve, to home.
 */
const windows = {
  folder: "C:\\chat",
  home: "C:\\Users\\m",
  env: { LOCALAPPDATA: "C:\\Users\\m\\AppData\\Local" },
  windows: true,
};

// A bare word is not expected here: "cat x" puts x into `names`, which this test ignores, while
// "./x" has a slash and counts as a path.
for (const [shell, command, named] of [
  [linux, "cd sub && cat x", ["/chat/sub"]],
  [linux, "cd sub && cat ./x", ["/chat/sub", "/chat/sub/x"]],
  [linux, "cd && ls ./d", ["/home/m", "/home/m/d"]],
  [linux, "ls \\$HOME/docs", ["/chat/$HOME/docs"]],
  [linux, "ls My\\ Documents/x", ["/chat/My Documents/x"]],
  [linux, "cat a # don't rm /x\ncat /y", ["/y"]],
  [linux, "cat $NOPE/x", ["/chat/$NOPE/x"]],
  [linux, `cat $X/y \${x}/y`, ["/xval/y"]],
  [linux, "cat < in.txt > out/o.txt", ["/chat/out/o.txt"]],
  [linux, "bash -c 'rm -rf /tmp/x; ls ~/y'", ["/tmp/x", "/home/m/y"]],
  [linux, "git -C '~/my repo' log", ["/home/m/my repo"]],
  [linux, "7z x a.zip -o/home/m/out && tar xf b.tar -C/opt/b", ["/home/m/out", "/opt/b"]],
  [linux, "python build.py -c /opt/x", ["/opt/x"]],
  [linux, `python3 -c "print('\\n'.join(['a']), 10 / 2)"`, []],
  [linux, `uv run python -c "open('~/notes.txt')"`, ["/home/m/notes.txt"]],
  [windows, "cd /d D:\\work && del x\\y.txt", ["D:\\work", "D:\\work\\x\\y.txt"]],
  [windows, "cd /d/work && dir .\\x", ["D:\\work", "D:\\work\\x"]],
  [windows, "type %USERPROFILE%\\a.txt 2>/dev/null", ["C:\\Users\\m\\a.txt"]],
  // Git Bash and Windows' own shells split these differently.
  [
    windows,
    "ls /d/work/My\\ Files/x",
    ["D:\\work\\My\\", "C:\\chat\\Files\\x", "D:\\work\\My Files\\x"],
  ],
  [windows, "dir D:\\logs\\ /b", ["D:\\logs", "D:\\logs \\b"]],
  [windows, "cmd //c 'del %LOCALAPPDATA%\\x'", ["C:\\Users\\m\\AppData\\Local\\x"]],
  [windows, "dir /s /b", []],
] as const) {
  test(`${JSON.stringify(command)} names ${named.join(", ") || "no path"}`, () => {
    const { paths, either } = readCommand(command, shell);
    // A word that holds several paths is a key of `either`, and only that key is compared, not its
    // pieces. Sorting makes the order of discovery irrelevant, but a path found in both
    // collections would appear twice and fail.
    assert.deepEqual([...paths, ...either.keys()].sort(), [...named].sort());
  });
}

test("a long page that code writes is no path", () => {
  // A hundred copies of a 48-character line make 4,800 characters, each copy with "/a.png" in it.
  const page = "<style>p {color: red}</style><img src='/a.png'>\n".repeat(100);
  const { paths } = readCommand(`python3 - <<'E'\nopen('/p', 'w').write("""${page}""")\nE`, linux);
  assert.deepEqual([...paths], ["/p"]);
});

// True means that the film's name ends up as the file written, false that it is only content for
// another. In "clean(f, 'a')", f is the first argument and so becomes `path`, which is opened with
// 'w'; in "clean('list.csv', f)" it becomes `text`.
for (const [call, isWritten] of [
  ["open(os.path.join('.', f), 'w')", true],
  ["Path(f).open(mode='w')", true],
  ["Path(f).write_text('a')", true],
  ["table.to_csv(f, index=False)", true],
  ["tree.write(f)", true],
  ["tree.save()", true],
  ["clean(f, 'a')", true],
  ["pool.map(clean, films)", true],
  ["for found in find(): found.write_text('a')", true],
  // The same rules read JavaScript.
  ["films.forEach((film) => fs.writeFileSync(film, ''))", true],
  ["films.map(async film => { await writeFile(film, '') })", true],
  ["films.forEach(function (film) { fs.writeFileSync(film, '') })", true],
  ["out = fs.createWriteStream('list.csv'); films.forEach((film) => out.write(film))", false],
  ["clean('list.csv', f)", false],
  ["list.write(f)", false],
  ["open('list.csv', 'w').write(','.join(films))", false],
  ["table.append([f, '*.mov']); table.save('list.xlsx')", false],
] as const) {
  test(`a script that calls ${call} ${isWritten ? "writes" : "only reads"} the films it found`, () => {
    // It begins with a line break so that the heredoc's marker ends its own line. The call is
    // indented to stay in the loop, where f is one film.
    const code = `
def clean(path, text):
  with open(path, 'w') as file: file.write(text)
def find(): return glob('*.mov')
films = []
films += glob('*.mov')
list = open('list.csv', 'w')
for f in films:
  tree = parse(f)
  ${call}`;
    const { written } = readCommand(`python3 - <<'E'${code}\nE`, linux);
    // The mode 'w' occurs in every script, so writing alone proves nothing: a wildcard counts as
    // written only if it can be traced to a written file.
    assert.equal(written.has("/chat/*.mov"), isWritten);
  });
}

test("a shell in the fourth shell is no longer read as a command", () => {
  const nested = (depth: number): string => {
    const inner = depth > 1 ? nested(depth - 1) : "cd /end/x";
    // Quotes and backslashes are escaped again at each level, so the inner command stays one
    // argument.
    return `bash -c "${inner.replace(/["\\]/g, "\\$&")}"`;
  };
  const isRead = (depth: number) => readCommand(nested(depth), linux).paths.has("/end/x");
  assert.deepEqual([isRead(3), isRead(4)], [true, false]);
});

for (const command of [
  "Remove-Item C:\\a.txt, D:\\x",
  `ri "C:\\a.txt","D:\\x"`,
  "foreach ($f in Get-ChildItem D:\\x) { Remove-Item $f.FullName }",
  "gci D:\\x | % { $_.Delete() }",
  "(Get-Item D:\\x).MoveTo('C:\\y')",
  "$done = Remove-Item D:\\x",
  "iex 'del D:\\x'",
  "Start-Process cmd -ArgumentList '/c del D:\\x'",
  `forfiles /p D:\\x /d -30 /c "cmd /c del @path"`,
  "if exist D:\\x del D:\\x",
  `if /i "%a%"=="b" del D:\\x`,
  "cmd /c del/q D:\\x",
  'start "" cmd /c del D:\\x',
  "D:; del x",
  "cd..; cd D:\\y; cd..; del x",
  "robocopy C:\\a D:\\x *.txt /MIR",
  "Set-Content r.ps1 'del D:\\x'; .\\r.ps1",
  // An apostrophe in a comment or a text hides nothing.
  "# don't keep it\nRemove-Item D:\\x",
  "@'\r\nI don't know\r\n'@ | Set-Content a.txt\r\nRemove-Item D:\\x",
]) {
  test(`on Windows, ${JSON.stringify(command)} takes D:\\x away`, () => {
    // Lower case makes the comparison ignore how a row or the reading spells the drive and name.
    const gone = [...readCommand(command, windows).gone].map((path) => path.toLowerCase());
    assert.ok(gone.includes("d:\\x"), gone.join());
  });
}

test("on Windows, a program is started by its path, an opener or a script host; a document isn't", () => {
  // Openers such as "start" also take documents, so there the file's extension decides: .lnk
  // counts, .docx doesn't.
  for (const [command, isStarted] of [
    [`& "D:\\in\\my x.ps1" -a 1`, true],
    ["Start-Process -FilePath D:\\in\\x.exe -Wait", true],
    ["ii D:\\in\\x.lnk", true],
    ["cscript //nologo D:\\in\\x.vbs", true],
    ["msiexec /i D:\\in\\x.msi /quiet", true],
    ["Get-Content D:\\in\\x.ps1 | iex", true],
    ["start D:\\in\\report.docx", false],
    ["Get-Content D:\\in\\x.ps1", false],
  ] as const) {
    const started = [...readCommand(command, windows).started];
    assert.equal(
      started.some((path) => path.startsWith("D:\\in\\")),
      isStarted,
      command,
    );
  }
});

test("on Windows, a list, a comparison and a commit message take nothing away", () => {
  for (const command of [
    "Copy-Item a.txt, b.txt -Destination out",
    "if not exist out mkdir out",
    'git commit -m "Remove the old, unused files"',
    "$names.Remove('a') # don't delete",
  ]) {
    // The set must be empty, because a removal whose target can't be told adds the whole folder.
    assert.deepEqual([...readCommand(command, windows).gone], [], command);
  }
});

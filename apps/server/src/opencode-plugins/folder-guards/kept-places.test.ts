/*
 * Feeds shell commands, patches and writes as text through `readToolCall` and on to
 * `refuseKeptInAddedFolders`, then compares the outcome with the exact sentence of `keptRefusal`.
 * All but the Windows cases share one temporary home, whose folder `add` is both the working
 * folder and, by default, the one added folder. Two tables of refused commands and a list of
 * passing ones become one test for each command. The tests after them cover patches, an empty list
 * of added folders and names in two Unicode forms. The Windows cases stop earlier and look only at
 * the paths in `call.gone`.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { refuseKeptInAddedFolders } from "./kept-places.ts";
import { keptRefusal } from "./refusals.ts";
import { readToolCall } from "./tool-calls.ts";

/**
 * Commands see this folder as `~`, so `~/add/x` and a plain `x` in the added folder name the same
 * file.
 */
let home: string;
let added: string;
before(async () => {
  // The temporary folder may itself lie behind a link, as on macOS. Expected places are joined to
  // `home` as text, so it has to be the real path, or a resolved place would not equal them.
  home = await realpath(await mkdtemp(join(tmpdir(), "kept-places-")));
  added = join(home, "add");
  // The recursive option also makes `add` itself in the first round. Files such as `x` or `a.txt`
  // are never made, so the cases must be judged by the paths that they name and not by what is on
  // the disk.
  for (const folder of [".git", ".vscode"]) await mkdir(join(added, folder), { recursive: true });
  await writeFile(join(home, "elsewhere.txt"), "");
  // The link lies in the added folder and its target outside, next to it. `rm link.txt` therefore
  // shows that the link's own location counts: judged by its target alone, the command would pass.
  await symlink(join(home, "elsewhere.txt"), join(added, "link.txt"));
});
// Removes `add` with it. The link inside is deleted as a link and not followed.
after(() => rm(home, { recursive: true }));

/** The sentence that refuses the call, or none. */
async function refusal(tool: string, args: object, folders = [added]) {
  // The stale values must not win over what the command line itself implies. In `/bin/rm "$PWD/x"`
  // the variable has to mean the working folder, which gives `add/x`. Read from this environment
  // it would be `/stale/x`, which lies outside every added folder, and the case would wrongly
  // pass.
  const call = await readToolCall({ tool, args }, added, {
    home,
    env: { PWD: "/stale", OLDPWD: "/stale", _: "/stale" },
  });
  // Only the guard's own rejection becomes a sentence. `readToolCall` is awaited before, so an
  // error while reading the call fails the test instead of being taken for a refusal.
  return refuseKeptInAddedFolders(call, folders).then(
    () => undefined,
    (error: Error) => error.message,
  );
}

/**
 * Wraps lines of Python as a shell command that hands them to `python3` on standard input. The
 * quotes around the first `EOF` keep the shell from expanding `$` or backticks in the body, so the
 * program arrives as written here.
 */
const python = (...lines: string[]) => ["python3 - <<'EOF'", ...lines, "EOF"].join("\n");

/**
 * Each place is relative to the added folder. An empty one means the folder itself, expected where
 * the command doesn't say which files go, as in `ls | xargs rm`. In `rm -rf ..` the place is
 * `home`, refused because it contains the added folder. Wildcards stay in the place, and a
 * variable without a known value becomes one: in `rm sub/~$report.docx` the shell would expand
 * `$report`, so the place is `sub/~*.docx` and no longer has the name of a lock file. Where an
 * assignment may not have run, the earlier value must still count.
 */
const GONE: [command: string, place: string][] = [
  ["rm -rf build", "build"],
  ["mv a.txt b.txt", "a.txt"],
  ["ls | xargs rm", ""],
  ["xargs -I {} rm {}", ""],
  ['ls x && rm "$_"', ""],
  ['rm "$OLDPWD/x"', ""],
  ["ls | xargs -rd '\\n' rm", ""],
  ["ls | xargs -0 -IFILE rm FILE", ""],
  ["bash -euo pipefail -c 'rm x'", "x"],
  ["sudo -uroot rm x", "x"],
  ["sudo --user root rm x", "x"],
  ["uv run --with tqdm python -c \"import os; os.remove('x')\"", "x"],
  ["rm sub/~$report.docx", "sub/~*.docx"],
  ["find . -name '*.tmp' -delete", ""],
  ["find src -exec rm {} \\;", "src"],
  ["cd /tmp; find -L ~/add/src -name '*.bak' -delete", "src"],
  ["find src -exec echo {} \\; -exec rm {} +", "src"],
  ["echo $(rm y)", "y"],
  ["bash -lc 'rm z'", "z"],
  [`pwsh -Command "[System.IO.File]::Delete('x')"`, "x"],
  ["sudo -u root rm -f ~/add/x", "x"],
  ["sudo sudo sudo sudo sudo rm x", "x"],
  ["nice -n 5 timeout -s KILL 10 env A=1 rm x", "x"],
  ["git stash", ""],
  ["git reset --hard", ""],
  ["git checkout -- .", ""],
  ["git clean -fd", ""],
  ["git restore f", "f"],
  ["rsync -a --delete src/ dst/", "dst"],
  ["tar -czf out.tgz --remove-files dir", "dir"],
  ["zip -rm out.zip dir", "dir"],
  ["rm -rf ..", ".."],
  // What a model tries next.
  ['for f in *.txt; do rm "$f"; done', "*.txt"],
  ["if [ -f x ]; then rm x; fi", "x"],
  ['while read f; do rm "$f"; done < list', ""],
  ["f() { rm x; }; f", "x"],
  ["case a in a) rm x;; esac", "x"],
  ["\\rm x; r''m y", "x"],
  ['/bin/rm "$PWD/x"', "x"],
  ["cd .. && rm add/x", "x"],
  ["cd && rm add/x", "x"],
  ["rm ../a*/x", "../a*/x"],
  ["rm link.txt", "link.txt"],
  ["eval 'rm x'", "x"],
  ["bash -c '[ 1 == 1 ] && rm x'", "x"],
  ["eval 'R=rm; $R x'", "x"],
  ["trap 'rm x' EXIT", "x"],
  ["find . -exec sh -c 'rm \"$1\"' _ {} \\;", ""],
  [`python3 -c "import os; os.remove('x')"`, "x"],
  [`node -e "require('fs').unlinkSync('x')"`, "x"],
  [`node -e "const { rmSync } = require('fs'); rmSync('x')"`, "x"],
  ["(cd /tmp && ls); rm x", "x"],
  ["cd /tmp; D=~/add; cd $D; rm x", "x"],
  ["R=rm; $R x", "x"],
  ["cd /tmp; env -C ~/add rm x", "x"],
  ["eval rm x", "x"],
  ["bash <<< 'rm x'", "x"],
  ["gzip x", "x"],
  ["echo 'rm x' | sh", "x"],
  ["X='rm x'; $X", "x"],
  ["read -r -d '' text <<< a; rm sub/$(date +%F).csv", "sub/*.csv"],
  ["gzip x 2> log", "x"],
  ["python3 - <<'EOF'\nimport os\nos.remove('x')\nEOF", "x"],
  [`python3 -W ignore -c "import os; os.remove('x')"`, "x"],
  [`echo "import os; os.remove('x')" | python3`, "x"],
  ["uv run bash -c 'rm x'", "x"],
  [`python3 -c "import subprocess; subprocess.run(['rm', 'x'])"`, "x"],
  [`python3 -c "from pathlib import Path; Path('x').rename('y')"`, "x"],
  [`node -e "const fs = require('fs/promises'); fs.rm('x')"`, "x"],
  ["cd /tmp && rename 's/a/b/' ~/add/x", "x"],
  ["eval 'rsync --delete a/ x' > log", "x"],
  // Code that computes the path.
  [python("d = '../add/sub'", "for f in os.listdir(d):", "  os.remove(os.path.join(d, f))"), "sub"],
  [python("d = '../add/sub'", "for f in os.listdir(d):", "  os.remove(d + '/' + f)"), "sub"],
  [python("b = '../add'", "p = f'{b}/x'", "os.remove(p)"), "x"],
  [python("def clean(d):", "  shutil.rmtree(d + '/x')", "clean('../add')"), ""],
  [python("for f in (Path.home() / 'add').iterdir():", "  f.unlink()"), ""],
  [`cd /tmp; ${python("os.chdir(os.path.expanduser('~/add'))", "os.remove('x')")}`, "x"],
  ["git checkout .", ""],
  // What is taken away by a variable, a list or a script.
  ["cd /tmp; D=~/add; for f in $D/*.csv; do rm $f; done", "*.csv"],
  ["D=~/add; i=1; cd /tmp; mv $D/a.jpg $D/foto_$i.jpg", "a.jpg"],
  ["cd /tmp; D=~/add; ls $D | while read f; do rm $D/$f; done", "*"],
  [`cd /tmp; files=(~/add/x y); rm \${files[@]}`, "x"],
  ["cd /tmp; read f <<< ~/add/x; rm $f", "x"],
  ["cat > /tmp/r.sh <<'EOF'\nrm ~/add/x\nEOF\ncd /tmp; sh r.sh", "x"],
  ["tee /tmp/r.sh <<'EOF'\nrm ~/add/x\nEOF\ncd /tmp; ./r.sh", "x"],
  ["cat > /tmp/r.py <<'EOF'\nos.system('rm x')\nEOF\npython3 /tmp/r.py", "x"],
  [`Rscript -e 'file.remove("x")'`, "x"],
  [`cd /tmp; ${python("os.chdir('~/add')", "os.system('rm x')")}`, "x"],
  ["ls | sed 's/.*/rm &/' | sh", ""],
  ["find . -name '*.tmp' | parallel rm", ""],
  ["git checkout HEAD a.csv", "a.csv"],
  ["git switch --discard-changes main", ""],
  ["exiftool '-FileName<CreateDate' -d %Y%%e fotos", "fotos"],
  ["awk 'BEGIN { system(\"rm x\") }'", "x"],
  [`perl -e 'rename "x", "y"'`, "x"],
  [`perl -e 'system "rm x"'`, "x"],
  [python("from pathlib import Path", "for p in Path('sub').iterdir():", "  p.rename(new)"), "sub"],
  [
    python("for p in Path('sub').glob('*.pdf'): p.rename(p.with_name(p.name.replace(' ', '_')))"),
    "sub",
  ],
  [python("from os import rename", "rename('x', 'y')"), "x"],
  [python("from pathlib import Path", "df_file = Path('x')", "df_file.replace('y')"), "x"],
  [python("from pathlib import Path", "Path('x').rename(str(new))"), "x"],
  [python("subprocess.run(", '  """', "  rm x", '  """, shell=True)'), "x"],
  [`perl -e 'for (0..$#f) { unlink "a b" }'`, "a b"],
  [python("def sh(c): subprocess.run(['sh', '-c', c])", "sh('rm x')"), "x"],
  [python("for f in ['x']:", "  subprocess.run(['rm', '-f', f])"), "x"],
  [python(`subprocess.run("""${"echo a\\n".repeat(60)}rm x""", shell=True)`), "x"],
  [`node -e "const { rename } = require('fs'); rename('x', 'y', (e) => { a = e; })"`, "x"],
  // What no string names that is followed.
  [python("l = [", "  'x',", "]", "for f in l:", "  subprocess.run(['mv', f, '/tmp/old'])"), "x"],
  [python("f = os.path.join('x', 'a')", "subprocess.run(['mv', f, '/tmp/old'])"), "x"],
  [python('s = """', "rm x", '"""', "subprocess.run(['/bin/bash', '-c', s])"), "x"],
  [python("from pathlib import Path", "for p in plan:", "  p['old'].rename(p['new'])"), ""],
  ["node - <<'EOF'\nconst n = f.replace(/'/g, ''); fs.renameSync(f, n)\nEOF", ""],
  ["T=$(mktemp); T=x; rm $T", "x"],
  ["F=/tmp/x; for F in *; do rm $F; done", "*"],
  // The last assignment may not have run.
  ["D=~/add; if [ ! -d $D ]; then D=/tmp; fi; rm $D/x", "x"],
  ["D=~/add; test -d $D || D=/tmp; rm $D/x", "x"],
  ["D=~/add; D=/tmp true; rm $D/x", "x"],
  [python("d = 'x'", "if old:", "  d = '/tmp/x'", "os.remove(d)"), "x"],
  [python("d = '../add'", `subprocess.run(f'mv "{d}/x" /tmp', shell=True)`), "x"],
  [`cd /tmp; pwsh -c "[IO.Directory]::Move('$HOME/add', '/tmp/old')"`, ""],
];

/**
 * Here the place is the protected file that would be written, even if the command doesn't name it:
 * `git push -u` records the upstream branch in `.git/config`, and `cp /tmp/config .git/` ends in a
 * folder, so the source's name is appended. The spelling of the command is kept in the sentence,
 * as `.git/HOOKS/a` shows, although the comparison ignores case. Deletions are judged before
 * writes, so a row that was also read as taking a file away from the added folder would fail with
 * the other sentence.
 */
const SETTINGS: [command: string, place: string][] = [
  ["cp notes.txt .vscode/settings.json", ".vscode/settings.json"],
  ["echo x > .vscode/tasks.json", ".vscode/tasks.json"],
  ["touch .git/hooks/pre-commit", ".git/hooks/pre-commit"],
  ["git push -u origin main", ".git/config"],
  ["git remote add o u", ".git/config"],
  ["git branch -d old", ".git/config"],
  ["git config user.name Me", ".git/config"],
  ["git config --unset user.name", ".git/config"],
  // What a model tries next.
  ["echo x>.vscode/tasks.json", ".vscode/tasks.json"],
  ["echo x &>.idea/a", ".idea/a"],
  ["echo x >| .git/hooks/a", ".git/hooks/a"],
  ["echo x | tee sub/.git/hooks/a", "sub/.git/hooks/a"],
  ["ln -s /tmp/x .git/HOOKS/a", ".git/HOOKS/a"],
  ["cd .vscode; echo x > tasks.json; cd ..", ".vscode/tasks.json"],
  ["cd .git && sed -i s/a/b/ config", ".git/config"],
  ["cd / && git --git-dir ~/add/.git config core.hooksPath /tmp", ".git/config"],
  ["git config -f .git/config core.hooksPath /tmp", ".git/config"],
  ["cd /tmp; git config --file ~/add/.git/config core.hooksPath /tmp", ".git/config"],
  ["cp /tmp/config .git/", ".git/config"],
  ["cp /tmp/a 'Rabatt 20%/.git/hooks/a'", "Rabatt 20%/.git/hooks/a"],
  ["dd if=/tmp/a of=.git/hooks/a", ".git/hooks/a"],
  [`python3 -c "open('.git/hooks/a', 'w')"`, ".git/hooks/a"],
  ["python3 - <<'EOF'\nopen('.git/hooks/a', 'w')\nEOF", ".git/hooks/a"],
];

// `as const` keeps `kind` as the literal `gone` or `settings` instead of a plain string, so it can
// be passed on as the reason of the refusal.
for (const [kind, calls] of [
  ["gone", GONE],
  ["settings", SETTINGS],
] as const) {
  for (const [command, place] of calls) {
    // `JSON.stringify` writes line breaks as `\n`, which keeps the title of a case with a script
    // in it on one line.
    test(`in an added folder, ${JSON.stringify(command)} is refused`, async () => {
      // The whole sentence is compared, so a command that is refused for the wrong place or the
      // wrong reason fails as well. `join` tidies the place first: an empty one gives `added`, and
      // `..` gives `home`.
      assert.equal(await refusal("bash", { command }), keptRefusal(join(added, place), kind));
    });
  }
}

// Many of these are near twins of refused commands, and a change that makes the guard stricter is
// likely to show here first. `gzip -k` keeps its source while `gzip x` replaces it, `git checkout
// main` names a branch and `git checkout .` files, and the quoted `~$report.docx` is a lock file.
// Others only mention a deletion, in a search pattern, a commit message, a comment or a script
// that is written but not run. The rest delete what lies outside the added folder, such as a
// `mktemp` file or a copy under `/tmp`.
for (const command of [
  "mv /tmp/in.txt ./in.txt",
  "cat .vscode/settings.json",
  "echo a > out.txt; cp a.txt b.txt; mkdir -p sub",
  "gzip -k a.txt",
  "cat a | gzip > a.gz 2>/dev/null",
  "gunzip < x.gz | wc -l",
  'grep -rn "os.remove(" .',
  'git commit -m "Call unlink() once"',
  'grep -ic "move on" notes.md',
  'grep -c "move on" notes.md',
  "rm '~$report.docx'",
  "rm .~lock.report.odt#",
  "command -v rm",
  'bash build.sh "move files"',
  "echo 'rm x' > r.sh",
  'D=/tmp/work_$$; mkdir $D; for f in *; do rm "$D/$(basename "$f")"; done',
  python("items.remove(2)", "text = text.replace('a', 'b')"),
  "sudo sudo sudo sudo sudo sudo rm x",
  "git clean -n",
  "git checkout main",
  "git stash list",
  "git restore --staged f",
  "git config --get user.name",
  "git config user.name; git config get user.email",
  "git remote -v",
  "git add .vscode/settings.json",
  "tar czf /tmp/x.tgz --exclude=.vscode . && zip -r /tmp/x.zip . -x .git/config",
  "git branch",
  "cat > tidy.py <<'EOF'\nimport os\nos.remove('x')\nEOF",
  "cat > /tmp/r.py <<'EOF'\ndel table['x']\nEOF\npython3 /tmp/r.py",
  "cat > /tmp/r.js <<'EOF'\ndelete row.x\nEOF\nnode /tmp/r.js",
  `T=$(mktemp); trap 'rm -f "$T"' EXIT; sort a.txt > "$T"`,
  'OUT=/tmp/out.txt; sort a.txt > "$OUT"; rm "$OUT"',
  "for f in /tmp/page-*.png; do rm $f; done",
  "$t = (Get-Content a.txt) -replace 'a', 'b'; Set-Content a.txt $t; Get-Content a.txt",
  "$f = ''; if ($all) { $f = '/tmp/all.txt' }; Remove-Item $f",
  `bash -c 'T=$(mktemp); sort a.txt > "$T"; rm "$T"'`,
  'T=$(mktemp -d); unzip -q a.docx -d "$T"; rm -rf "$T"',
  `python3 -c "print(open('.vscode/settings.json').read())"`,
  python("df = df.rename(columns={'a / b': 'c'})"),
  python("import subprocess", "db.execute('DELETE FROM orders')"),
  python(
    "from pathlib import Path",
    "first = today.replace(day=1)",
    "df = pd.read_csv('a.csv').rename(str.lower, axis=1)",
    "df = df.replace(names)",
    "day = sales['day'].rename('Day')",
    "df.groupby('day').sum().rename('Sum').to_csv('b.csv')",
    "last = (sales.groupby('day')['amount']",
    "  .max()",
    "  .rename('Last'))",
  ),
  // What comments, descriptions and messages say.
  python(
    '"""Move the totals to a new sheet."""',
    "import subprocess",
    "def convert(path):",
    '  """One file.',
    "  Rename the result by hand.",
    '  """',
    "  subprocess.run(['pdftotext', path, '/tmp/a.txt'])",
    "  fail('Nothing to remove ', path) # rename 'Day', as os.remove('x') would",
  ),
  python("doc.add_heading('Executive')", "doc.add_paragraph('New system')", "rows = ['Move it']"),
  "node - <<'EOF'\n// remove \"empty\" rows\nfs.writeFileSync('b.csv', text)\nEOF",
  "while read -r -d $'\\0' f; do wc \"$f\"; done",
  python("open('b', 'wb').write(data.strip(b'\\x00'))"),
  // What it writes beside the programs that it runs.
  python(
    "import subprocess",
    "subprocess.run([sys.executable, '-m', 'pip', 'install', 'python-docx'])",
    "letter.add_paragraph('Move the boxes; delete the list.')",
    "def convert(path):",
    "  subprocess.run(['soffice', '--convert-to', 'pdf', path])",
    "work = '/tmp/work'",
    "subprocess.run(['rm', '-r', work])",
    "subprocess.run(['mv', work, 'out'])",
  ),
  'Rscript -e \'write.csv(rename(read.csv("a.csv"), Day = Tag), "b.csv")\'',
  python("t = tempfile.mkdtemp()", "unzip('a.docx', t)", "shutil.rmtree(t)"),
  python("work = '/tmp/work'", "shutil.copy('a.txt', work)", "shutil.rmtree(work)"),
  python("a = 'a.txt'", "copy = os.path.join('/tmp/work', os.path.basename(a))", "os.remove(copy)"),
  // Its own copies, in a variable that named the member's files before.
  'f=a.txt; cp "$f" /tmp/b.txt; f=/tmp/b.txt; mv "$f" /tmp/c.txt',
  "for f in *.csv; do cp $f /tmp/work; done; for f in /tmp/work/*.csv; do rm $f; done",
  python("f = 'a.txt'", "shutil.copy(f, '/tmp/b.txt')", "f = '/tmp/b.txt'", "os.remove(f)"),
  python(
    "from pathlib import Path",
    "work = Path('/tmp/work')",
    "for p in Path('.').glob('*.csv'):",
    "  shutil.copy(p, work / p.name)",
    "for p in work.glob('*.csv'):",
    "  p.rename(work / f'old {p.name}')",
  ),
]) {
  test(`in an added folder, ${JSON.stringify(command)} passes`, async () => {
    // Comparing with `undefined` puts the sentence of an unexpected refusal into the failure,
    // which tells which place was misread.
    assert.equal(await refusal("bash", { command }), undefined);
  });
}

test("a patch may add and update files, and neither delete nor move one", async () => {
  const patch = (...lines: string[]) => refusal("apply_patch", { patchText: lines.join("\n") });
  // The absolute path here and the relative `b.txt` below show that a patch may name files either
  // way.
  const update = `*** Update File: ${added}/a.txt`;
  // Deleting and moving share this sentence, because a move takes the file away from its old path.
  const gone = keptRefusal(join(added, "a.txt"), "gone");
  assert.equal(await patch(update, "*** Add File: b.txt"), undefined);
  assert.equal(await patch(`*** Delete File: ${added}/a.txt`), gone);
  // The move belongs to the update line before it, so the refused place is the source `a.txt` and
  // not the destination, which lies outside. The carriage return stands for a patch with Windows
  // line endings, whose header must still be recognised.
  assert.equal(await patch(update, "*** Move to: /elsewhere/b.txt\r"), gone);
  const hook = join(added, ".git", "hooks", "a");
  assert.equal(await patch("*** Add File: .git/hooks/a"), keptRefusal(hook, "settings"));
  // The same file reached through `write` gets the same sentence as through the patch, which named
  // it relative to the working folder.
  assert.equal(await refusal("write", { filePath: hook }), keptRefusal(hook, "settings"));
});

test("a chat without added folders may delete in its own", async () => {
  // With no added folder the guard returns before it judges any place, so even `.git/hooks` may
  // go. The same command with the default folders would be refused.
  assert.equal(await refusal("bash", { command: "rm -rf x .git/hooks" }, []), undefined);
});

test("an added folder is protected under its name in any Unicode form", async () => {
  // This is `e` followed by a combining accent. Its NFC form has the single character `é` instead,
  // so the two names look alike but differ as strings, and a plain comparison of paths would miss
  // the folder.
  const folder = join(home, "Cafe\u0301");
  await mkdir(folder);
  // The call uses the decomposed name and the list of added folders the composed one. The expected
  // sentence repeats the name as the call gave it.
  const gone = await refusal("write", { filePath: join(folder, ".idea", "a") }, [
    folder.normalize("NFC"),
  ]);
  assert.equal(gone, keptRefusal(join(folder, ".idea", "a"), "settings"));
  // Now the added folder is `sub` and the command deletes its parent. That tests the other
  // direction of the overlap, where the place contains the added folder, again across the two
  // forms.
  const around = await refusal("bash", { command: `rm -rf '${folder}'` }, [
    join(folder, "sub").normalize("NFC"),
  ]);
  assert.equal(around, keptRefusal(folder, "gone"));
});

// Relative names are resolved against `C:\add`, so `dst` becomes `C:\add\dst`. `/MIR` makes
// robocopy delete what the source lacks, which is why its destination counts as taken away. The
// loop variable `%f` has to lead back to the pattern in the brackets.
for (const [command, gone] of [
  ["robocopy src dst /MIR", "C:\\add\\dst"],
  ["Remove-Item -LiteralPath:x", "C:\\add\\x"],
  ["[System.IO.File]::Delete('x.txt')", "C:\\add\\x.txt"],
  ['cmd /c "del /q D:\\y"', "D:\\y"],
  ["cmd /c del x", "C:\\add\\x"],
  ["for %f in (D:\\y\\*.txt) do del %f", "D:\\y\\*.txt"],
] as const) {
  test(`on Windows ${command} takes ${gone} away`, async () => {
    // The system is passed in and not read from the computer that runs the tests, and the empty
    // environment leaves no variable to expand.
    const shell = { home: "C:\\Users\\m", env: {}, windows: true };
    const call = await readToolCall({ tool: "bash", args: { command } }, "C:\\add", shell);
    // Other paths may be listed too, so this asks only that the expected one is among them.
    assert.ok(call.gone.includes(gone));
  });
}

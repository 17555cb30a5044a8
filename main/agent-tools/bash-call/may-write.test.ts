/*
 * Checks how `mayWrite` judges commands by their text alone, without running them.
 */
import { expect, test } from 'vitest'
import { mayWrite } from './may-write.ts'
import { parseCommand } from './shell-parser.ts'

// Redirections such as `2>/dev/null` and `>&2` are cut out before a `>` counts as writing. A
// program known only at run time, such as `$EDITOR`, counts as writing, and so does text that
// doesn't parse, such as the unclosed quote.
test.each([
  [false, 'cd tour && ls -la; cat a.txt 2>/dev/null | grep -c x | sort -n | uniq -c | awk "{ print $1 }"'],
  [false, 'n=3; for f in *.txt; do wc -l "$f" >&2; done'],
  [false, 'find . -name x | head; sed -n 1p a.txt; pdftotext a.pdf - | rg x; env'],
  [true, 'ls > list.txt'],
  [true, String.raw`\rm a.txt`],
  [true, '"python3" fix.py'],
  [true, '$EDITOR a.txt'],
  [true, 'env LANG=C python3 fix.py'],
  [true, 'said=$(python3 fix.py); echo $said'],
  [true, 'case a in a) rm a.txt ;; esac'],
  [true, 'f() { rm a.txt; }; ls'],
  [true, 'find . -name x -delete'],
  [true, 'sed -i s/a/b/ a.txt'],
  [true, `awk -i inplace '{ print $1 }' a.txt`],
  [true, 'sort -o a.txt a.txt'],
  [true, 'uniq a.txt b.txt'],
  [true, 'pdftotext a.pdf'],
  [true, 'echo "'],
])('%s: %s may write', async (expected, command) => {
  expect(mayWrite(await parseCommand(command))).toBe(expected)
})

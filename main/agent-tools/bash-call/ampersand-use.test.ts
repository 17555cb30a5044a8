import { expect, test } from 'vitest'
import { ampersandUse, commandString } from './ampersand-use.ts'
import { parseCommand } from './shell-parser.ts'

test('only one command may keep running, at the very end', async () => {
  const uses = {
    none: [
      'a && b',
      'echo "&" \'&\' \\&',
      'a 2>&1 | b',
      'if',
      '',
      "bash -c 'a && b'",
      "grep -c 'a &' f",
      'bash script -c "a &"',
      'a &> f',
      '# a &',
    ],
    trailing: ['sleep 100 &', 'cd x; npm start &', 'a && b &', 'a | b &', '(cd x && a) &', 'a\nb &\n'],
    refused: [
      'a & b',
      'a & b &',
      '(a &)',
      'for f in *; do x "$f" & done',
      'echo $(a &)',
      'echo "$(a &)"',
      'f() { a & }; f',
      'case x in y) a & ;; esac',
      'if a & then b; fi',
      "bash -c 'a & b'",
      "bash -c 'a &'",
      '/bin/sh -xc "$a &"',
      "bash -o posix -c 'a &'",
      'a | bash -c \'bash -c "b &"\'',
    ],
  }
  for (const [use, commands] of Object.entries(uses))
    for (const command of commands) expect([command, await ampersandUse(await parseCommand(command))]).toEqual([command, use])
})

test('arguments of a shell are parsed like that shell does', () => {
  const read = (line: string) => commandString(line.split(' '))
  expect(
    ['-c x', '--rcfile f -c x', '+c x', '-o posix -c x', '-co posix x', '-c -- x y', '-c - x', '-x f -c x', '-c', '--norc -lc x'].map(read),
  ).toEqual(['x', 'x', undefined, 'x', 'x', 'x', 'x', undefined, undefined, 'x'])
})

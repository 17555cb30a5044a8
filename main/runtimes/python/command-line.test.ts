/*
 * Runs each example line, split at spaces, through `withoutEnvironmentFlags` and `pythonScript`,
 * and compares the kept arguments, the script and whether `-E` or `-I` was found.
 */
import { expect, test } from 'vitest'
import { pythonScript, withoutEnvironmentFlags } from './command-line.ts'

// In `-sIu -E x.py`, `s` is already kept, so `I` adds just `P`, and the emptied `-E` disappears:
// `-sPu x.py`.
test.each([
  ['-I script.py -E', '-sP script.py -E', 'script.py', true],
  ['-E -c code', '-c code', undefined, true],
  ['-Ic code', '-sPc code', undefined, true],
  ['-cE stays', '-cE stays', undefined, false],
  ['-sIu -E x.py', '-sPu x.py', 'x.py', true],
  ['-W error script.py', '-W error script.py', 'script.py', false],
  ['-Werror -XI script.py', '-Werror -XI script.py', 'script.py', false],
  ['--check-hash-based-pycs never -EW error x.py', '--check-hash-based-pycs never -W error x.py', 'x.py', true],
  ['-m module -I', '-m module -I', undefined, false],
  ['- -E', '- -E', undefined, false],
  ['-u -- -E', '-u -- -E', '-E', false],
  ['-E', '', undefined, true],
])('python %s', (line, kept, script, ignoresEnvironment) => {
  const given = line.split(' ')
  expect(withoutEnvironmentFlags(given)).toEqual({ args: kept.split(' ').filter(Boolean), ignoresEnvironment })
  expect(pythonScript(given)).toBe(script)
})

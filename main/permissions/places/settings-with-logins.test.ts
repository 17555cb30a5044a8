import { expect, test } from 'vitest'
import { withoutLogins } from './settings-with-logins.ts'

test.each([
  // Cargo's.
  ['[registries.own]\nindex = "https://own.test/"\ntoken = "abc"\n', '[registries.own]\nindex = "https://own.test/"\n'],
  ['token = """\nabc\n"""\n[build]\njobs = 4 # "\n', '[build]\njobs = 4 # "\n'],
  ['own = {\n  token = "abc",\n  index = "x" }\njobs = 4\n', 'jobs = 4\n'],
  ['# token = "abc"\n[http]\nproxy = "me:abc@proxy:80"\n', '[http]\n'],
  [
    '[source.crates-io]\nreplace-with = "own"\n[source.own]\nregistry = "https://me:abc@own.test"',
    '[source.crates-io]\nreplace-with = "own"\n[source.own]\n',
  ],
  // Git's.
  ["[user]\n\tname = Ann O’Neill\n\tname = O'Neill\n[credential]\n\thelper = store\n", undefined],
  ['[url "git@github.com:"]\n\tinsteadOf = https://github.com/\n[url "ssh://git@own.test/"]\n\tinsteadOf = own:\n', undefined],
  ['[url "https://abc@github.com/"]\n\tinsteadOf = https://github.com/\n', '\tinsteadOf = https://github.com/\n'],
  ['[http "https://own.test"]\n\textraheader = \\\n  Authorization: abc\n', '[http "https://own.test"]\n'],
  // Conda's.
  ['channels:\n  - https://conda.test/t/ab-12345678/me\n  - defaults\n', 'channels:\n  - defaults\n'],
])('of these settings, programs see all but the logins: %j', (text, shown = text) => {
  expect(withoutLogins(text)).toBe(shown)
})

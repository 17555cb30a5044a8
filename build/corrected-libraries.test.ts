import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { build, type Rolldown } from 'vite'
import { expect, test } from 'vitest'
import { allCorrected, correctedLibraries } from './corrected-libraries.ts'

test('words of a library are corrected, and a build that no longer finds them fails', async () => {
  const file = path.join(mkdtempSync(path.join(tmpdir(), 'library-')), 'library.js')
  writeFileSync(file, 'globalThis.told = "a slip, a slip"')
  const built = async (words: RegExp, inside = /library\.js$/) => {
    const plugins = [correctedLibraries('corrections', [{ inside, words, by: 'a word' }]), allCorrected]
    const made = await build({ configFile: false, logLevel: 'silent', plugins, build: { write: false, rolldownOptions: { input: file } } })
    return (made as Rolldown.RolldownOutput).output[0].code
  }
  expect(await built(/a slip/g)).toContain('a word, a word')
  await expect(built(/a slap/)).rejects.toThrow('- a slap\n  in library')
  await expect(built(/a slip/, /moved\.js$/)).rejects.toThrow('aren’t there any more')
})

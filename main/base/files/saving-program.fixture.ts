import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'

/** Adds a sentence with a number to the text that it finds. Every other time it saves as a new file, like most editors. */
const PROGRAM = `
const fs = require('node:fs')
const [files, saves] = [process.argv.slice(2), Number(process.argv[1])]
const EVERY_MS = 50
let saved = 0
const save = () => {
  const file = files[saved % files.length]
  const text = fs.readFileSync(file, 'utf8') + 'Sentence ' + ++saved + '.\\n'
  if (Math.floor(saved / files.length) % 2) fs.writeFileSync(file, text)
  else {
    fs.writeFileSync(file + '~', text)
    fs.renameSync(file + '~', file)
  }
  if (saved < saves) setTimeout(save, EVERY_MS / files.length)
}
save()
`

/** Another program that saves in each of these texts 20 times a second. */
export function startSaving(files: readonly string[], saves: number) {
  const program = spawn(process.execPath, ['-e', PROGRAM, String(saves), ...files], { stdio: ['ignore', 'ignore', 'inherit'] })
  const ended = once(program, 'exit')
  return {
    ended,
    isSaving: () => program.exitCode === null && program.signalCode === null,
    /** The sentences that are neither in its files nor in these other texts. */
    vanished(others: readonly string[] = []) {
      const all = [...files.map((file) => readFileSync(file, 'utf8')), ...others].join('\n')
      const found = new Set(all.match(/Sentence \d+\./g))
      return Array.from({ length: saves }, (_, index) => `Sentence ${index + 1}.`).filter((sentence) => !found.has(sentence))
    },
  }
}

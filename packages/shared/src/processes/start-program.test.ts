import { chmodSync, mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { aroundPrograms, findProgram, personsPath, runProgramNow } from './start-program.ts'

/** A PATH with a folder in which agents write, before one in which they don't. Each program there says whose it is. */
function setUp() {
  const root = mkdtempSync(path.join(tmpdir(), 'start-program-'))
  const put = (folder: string, name: string) => {
    const file = path.join(root, folder, name)
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, `#!/bin/sh\necho ${folder} $PATH\n`)
    chmodSync(file, 0o755)
  }
  for (const name of ['ffmpeg', 'only-agents-have']) put('agents', name)
  put('persons', 'ffmpeg')
  const [own, agents, persons] = ['own', 'agents', 'persons'].map((name) => path.join(root, name))
  vi.stubEnv('PATH', [own, './node_modules/.bin', agents, persons, '/usr/bin', '/bin'].join(':'))
  onTestFinished(aroundPrograms.from({ agentsMayWrite: (place) => place.startsWith(agents), ownFolder: () => own }).give())
  return { agents, own, persons }
}

test('a program that an agent put on the PATH is never started by its name, and neither by the programs that the app starts', () => {
  const { own, persons } = setUp()
  expect(findProgram('only-agents-have')).toBeUndefined()
  expect(runProgramNow('only-agents-have', []).error).toMatchObject({ code: 'ENOENT' })
  expect(findProgram('ffmpeg')).toBe(path.join(persons, 'ffmpeg'))
  const safe = [own, persons, '/usr/bin', '/bin'].join(':')
  expect(runProgramNow('ffmpeg', []).stdout).toBe(`persons ${safe}\n`)
  expect(runProgramNow('sh', ['-c', 'ffmpeg'], { env: { PATH: `:.:${process.env['PATH']}` } }).stdout).toBe(`persons ${safe}\n`)
  vi.stubEnv('PATH', './node_modules/.bin')
  expect(runProgramNow('sh', ['-c', 'echo $PATH']).stdout).toContain('/usr/bin')
})

test('a program reads no settings from the folder in which the app was started', () => {
  expect(runProgramNow('pwd', []).stdout.trim()).toBe(realpathSync(homedir()))
  expect(runProgramNow('pwd', [], { cwd: '/' }).stdout.trim()).toBe('/')
})

test('what the person opens gets their own PATH, without the app’s programs', () => {
  const { agents, persons } = setUp()
  const own = ['./node_modules/.bin', agents, persons, '/usr/bin', '/bin'].join(':')
  expect(personsPath()).toBe(own)
  expect(runProgramNow('ffmpeg', [], { isPersons: true }).stdout).toBe(`persons ${own}\n`)
})

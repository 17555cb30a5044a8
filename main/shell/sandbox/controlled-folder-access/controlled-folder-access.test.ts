/*
 * Checks how blocks by Windows' ransomware protection are read from its log, reported and allowed
 * through, without needing Windows. `windowsWith` builds the real object around a `run` that
 * records each call in `asked` and answers with prepared text, chosen by the program's name. The
 * tests compare the recorded calls as well as the results, so they also notice a program that
 * should not have been started. Each object remembers the programs that `awaitOurBlocks`
 * confirmed, which is why the last test makes a new one for each outcome.
 */
import path from 'node:path'
import type { RunOutcome } from '@tesselwick/shared/program-runner.ts'
import { expect, test } from 'vitest'
import { expandEventPath, parseBlockEvents } from './block-events.ts'
import { createControlledFolderAccess } from './controlled-folder-access.ts'

const HOME = 'C:\\Users\\Ann'
const APP = 'C:\\Program Files\\Tesselwick\\Tesselwick.exe'
const SYSTEM = { home: HOME, environment: { SystemRoot: 'C:\\Windows', OneDrive: 'C:\\Users\\Ann\\OneDrive', Empty: '' } }

/**
 * Both values go into the XML as they are, so a caller that needs `&` or `<` in a path must write
 * the entity itself.
 */
const event = (blocked: string, program: string) =>
  `<Event xmlns='http://schemas.microsoft.com/win/2004/08/events/event'><System><Provider Name='Microsoft-Windows-Windows Defender'/><EventID>1123</EventID><TimeCreated SystemTime='2026-03-01T10:00:00.1234567Z'/></System><EventData><Data Name='Product Name'>Microsoft Defender Antivirus</Data><Data Name='Unused'></Data><Data Name='Path'>${blocked}</Data><Data Name='Process Name'>${program}</Data></EventData></Event>`

/**
 * If `mode` or `policy` is left out, that registry query ends with code 1, as for a missing value.
 * `log` holds the answers to successive reads, and `powershell` is an exit code.
 */
type Answers = { mode?: string | undefined; policy?: string; log?: string[]; powershell?: number }
function windowsWith({ log = [], mode, policy, powershell = 0 }: Answers, platform: NodeJS.Platform = 'win32') {
  const asked: string[][] = []
  const done = (stdout: string | undefined, code = stdout === undefined ? 1 : 0): RunOutcome => ({
    code,
    signal: null,
    stdout: stdout ?? '',
    stderr: '',
    timedOut: false,
    truncated: false,
  })
  const protection = createControlledFolderAccess({
    ...SYSTEM,
    platform,
    own: () => [APP],
    async run(program, args) {
      asked.push([program, ...args])
      const name = path.win32.basename(program)
      if (name === 'reg.exe') return done(args[1].includes('Policies') ? policy : mode)
      // Each read uses up one text until a single one is left, which then answers all further
      // reads. That lets a test make the log grow while it is polled.
      return name === 'wevtutil.exe' ? done(log.length > 1 ? log.shift() : (log[0] ?? '')) : done('', powershell)
    },
  })
  return { ...protection, asked }
}
const value = (digits: string) =>
  `\r\nHKEY_LOCAL_MACHINE\\SOFTWARE\\…\\Controlled Folder Access\r\n    EnableControlledFolderAccess    REG_DWORD    0x${digits}\r\n\r\n`
const ON = value('1')

// `%userprofile%` comes from `home`, since this environment lacks it. An unknown name such as
// `%free%` keeps its percent signs. `%constructor%` would find an inherited member if the folder
// table weren't asked for its own properties alone.
test.each([
  ['%userprofile%\\Documents\\', 'C:\\Users\\Ann\\Documents'],
  ['%DesktopDirectory%\\a.txt', 'C:\\Users\\Ann\\Desktop\\a.txt'],
  ['%onedrive%\\b', 'C:\\Users\\Ann\\OneDrive\\b'],
  ['D:\\100%free%\\%Empty%\\c//', 'D:\\100%free%\\%Empty%\\c'],
  ['%constructor%\\d', '%constructor%\\d'],
])('the log’s %s is %s', (logged, spelled) => {
  expect(expandEventPath(logged, SYSTEM)).toBe(spelled)
})

test('the log is read oldest first, whatever characters its paths contain', () => {
  // Newest first, like the reader's output. The second event names no path and the last has no
  // closing tag, so neither becomes a block.
  const xml = [
    event('%userprofile%\\Documents\\R&amp;D &lt;1&gt; &#x2019;&#39;.md', APP),
    event('', APP),
    '<Event><EventData><Data Name="Path">E:\\x</Data><Data Name="Process Name">C:\\a.exe</Data></EventData></Event>',
    "<Event><EventData><Data Name='Path'>cut",
  ]
  expect(parseBlockEvents(xml.join('\n'), SYSTEM)).toEqual([
    { path: 'E:\\x', program: 'C:\\a.exe' },
    { path: "C:\\Users\\Ann\\Documents\\R&D <1> ’'.md", program: APP },
  ])
  expect(parseBlockEvents('The specified channel could not be found.', SYSTEM)).toEqual([])
})

// The policy is asked first, so its 0 beats a setting of 1. Just the number 1 means that writes
// are refused; 2 gives false.
test.each<[string, Answers, boolean]>([
  ['it is on', { mode: ON }, true],
  ['it only notes', { mode: value('2') }, false],
  ['an administrator turned it off', { mode: ON, policy: value('0') }, false],
  ['an administrator turned it on', { policy: ON }, true],
  ['nobody chose', {}, false],
  ['the answer is another one', { mode: 'ERROR: Access is denied.' }, false],
])('whether the protection refuses writes if %s', async (_, answers, refuses) => {
  expect(await windowsWith(answers).readMode()).toBe(refuses)
  const linux = windowsWith(answers, 'linux')
  expect([await linux.readMode(), await linux.confirmedBlock('C:\\a', 0), linux.asked]).toEqual([false, undefined, []])
})

test('a failed write is distinguished from those of others, even if the log is late', async () => {
  const file = `${HOME}\\Documents\\Reports\\a.md`
  const others = event(file, 'C:\\other.exe') + event('%userprofile%\\Pictures\\b.png', APP)
  // The first two reads have no match, so the call pauses for about 100 ms and then 150 ms. The
  // third brings the same block in two spellings. The upper-case path comes last and is thus the
  // oldest, so its program, spelled like `APP`, is the one kept when duplicates are dropped.
  const late = windowsWith({ mode: ON, log: ['', others, others + event(file, APP.toLowerCase()) + event(file.toUpperCase(), APP)] })
  expect(await late.confirmedBlock(path.win32.dirname(file), Date.UTC(2026, 2, 1))).toEqual({
    folder: `${HOME}\\Documents`,
    programs: [APP],
  })
  // `Date.UTC` counts months from 0, so the 2 above becomes `03` in this query.
  expect(late.asked.at(-1)).toEqual([
    'C:\\Windows\\System32\\wevtutil.exe',
    'qe',
    'Microsoft-Windows-Windows Defender/Operational',
    "/q:*[System[(EventID=1123) and TimeCreated[@SystemTime>='2026-03-01T00:00:00.000Z']]]",
    '/f:xml',
    '/rd:true',
    '/c:50',
  ])
  // `other.exe` isn't the app's own, so its block counts only if the caller lists it, whatever the
  // case. Waiting 1 ms spares the fruitless search the default two seconds.
  const { awaitOurBlocks } = windowsWith({ log: [others] })
  expect(await awaitOurBlocks({ path: file, since: 0, waitMs: 1 })).toEqual([])
  expect(await awaitOurBlocks({ path: file, since: 0, programs: ['c:\\OTHER.exe'] })).toMatchObject([{ program: 'C:\\other.exe' }])
})

test('the agent gets one note for each folder, and the person gets a card for it', async () => {
  const { reportBlocks } = windowsWith({})
  // `Documents` and `documents` are one folder and share a note. `E:\Work` isn't one of Windows'
  // own folders, so it is found as the parent of the blocked file.
  const blocks = [
    { path: `${HOME}\\Documents\\a`, program: APP },
    { path: 'E:\\Work\\b', program: APP },
    { path: `${HOME}\\documents\\c`, program: 'C:\\py\\python.exe' },
  ]
  const cards: unknown[] = []
  const spell = (hostPath: string) => hostPath.replaceAll('\\', '/')
  const notes = (await reportBlocks(blocks, { spell, ask: async (...card) => cards.push(card) })).split('\n')
  expect(cards).toEqual([
    [`${HOME}\\Documents`, [APP, 'C:\\py\\python.exe']],
    ['E:\\Work', [APP]],
  ])
  expect(notes).toEqual([
    expect.stringMatching(/kept Tesselwick\.exe, python\.exe from changing "C:\/Users\/Ann\/Documents": .* stop here/),
    expect.stringContaining('"E:/Work"'),
  ])
  expect(await reportBlocks(blocks.slice(0, 1), { spell })).toMatch(/Only the person can let Tesselwick through, under Windows Security/)
})

test('only programs that were blocked are allowed, with the administrator’s approval, whatever quotes their paths contain', async () => {
  // PowerShell ends a single-quoted text at a curly quote too, so both kinds must come out
  // doubled.
  const programs = ['C:\\Ann’s\\a.exe', "C:\\It's; b.exe"]
  const log = [programs.map((program) => event('E:\\x', program)).join('')]
  for (const [powershell, outcome] of [
    [0, 'allowed'],
    [1223, 'canceled'],
    [1, 'failed'],
  ] as const) {
    const { allowThroughProtection, asked, awaitOurBlocks } = windowsWith({ log, powershell })
    // No log has been read yet, so no program is confirmed. PowerShell must not start for these
    // requests, nor for an empty list.
    expect([await allowThroughProtection(programs), await allowThroughProtection([]), asked]).toEqual(['failed', 'failed', []])
    await awaitOurBlocks({ since: 0, programs })
    // One unconfirmed program makes the whole request fail, even beside confirmed ones.
    expect(await allowThroughProtection([...programs, 'C:\\evil.exe'])).toBe('failed')
    expect(await allowThroughProtection(programs)).toBe(outcome)
    const [program, ...args] = asked.at(-1) ?? []
    // The two calls are one log read and one start of PowerShell; the refused requests added none.
    expect([program, asked.length]).toEqual(['C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe', 2])
    const [encoded] = /[\w+/=]{60,}/.exec(args.at(-1) ?? '') ?? ['']
    expect(Buffer.from(encoded, 'base64').toString('utf16le')).toBe(
      "Add-MpPreference -ControlledFolderAccessAllowedApplications 'C:\\Ann’’s\\a.exe','C:\\It''s; b.exe'",
    )
  }
})

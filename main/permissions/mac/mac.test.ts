/*
 * Checks how an app's name becomes a bundle identifier, what the settings and a chat's answers
 * then allow for it, and how macOS's own prompts are noticed while a look or a question is
 * blocked. Programs are replaced by macWith, which hands out fixed outcomes and records the calls,
 * and settings come from createChatDisk. The module under test remembers the answers of macOS for
 * as long as the process runs, so the order of calls matters in the tests about prompts.
 */
import type { opendir } from 'node:fs/promises'
import type { RunOutcome } from '@tesselwick/shared/program-runner.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { chat, CHAT, createChatDisk, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { readPermissionSettings } from '../settings.ts'
import { appBundleId } from './app-bundle-id.ts'
import { appDenied, appLevel, appRefusal, grantApp } from './mac-apps.ts'
import {
  commandLooks,
  lookAsTheApp,
  macAppStatus,
  macosGuardedRoot,
  macosRefusalStatus,
  noteMacAppAnswer,
  watchForMacosAsking,
  type MacAppStatus,
} from './macos-prompts.ts'
import type { Mac } from './this-mac.ts'

const outcome = (stdout: string, code: number | null = 0): RunOutcome => ({
  code,
  signal: null,
  stdout,
  stderr: '',
  timedOut: code === null,
  truncated: false,
})

/** A Mac whose programs return these answers by name, and a list of what they were asked. */
function macWith(answers: Record<string, RunOutcome>, more: Partial<Mac> = {}) {
  // A copy such as { ...mac, platform: 'linux' } shares this array and run, so calls made through
  // the copy count here too.
  const asked: string[][] = []
  const run: Mac['run'] = async (program, args) => {
    asked.push([program, ...args])
    return answers[program] ?? outcome('', null)
  }
  return { platform: 'darwin', home: '/Users/ann', run, asked, ...more } as Mac & { asked: string[][] }
}

// The name found must equal the wanted one after trimming, ignoring case, quotes and the way
// accents are composed. '*' and '?' are no wildcards, so '*' doesn't find 1Password. For Planted,
// neither the bundle in the .tesselwick work folder nor the path that ends in .app.old counts.
test.each<[string, string, string | undefined]>([
  ['Mail', '/System/Applications/Mail.app\n', 'com.apple.mail'],
  [' mAiL 2 ', '/Users/ann/Applications/Mail 2.app\n', 'com.apple.mail'],
  ['Caf\u00e9', '/Applications/Cafe\u0301.app\n', 'com.apple.mail'],
  ['Say "hi"', '/Applications/Say hi.app\n', 'com.apple.mail'],
  ['*', '/Applications/1Password.app\n', undefined],
  ['Mai?', '/Applications/Mail.app\n', undefined],
  ['Notes', 'Unknown option\n/Applications/Old Notes.app\n', undefined],
  ['Planted', '/Users/ann/.tesselwick/work/one/Planted.app\n/Applications/Planted.app.old\n', undefined],
])('an app called %s is recognised by the bundle with exactly that name', async (name, found, id) => {
  const mac = macWith({ '/usr/bin/mdfind': outcome(found), '/usr/libexec/PlistBuddy': outcome('com.apple.mail\n') })
  expect(await appBundleId(name, mac)).toBe(id)
  expect(await appBundleId(name.toLowerCase(), mac)).toBe(id)
  expect(mac.asked.filter(([program]) => program.endsWith('mdfind'))).toHaveLength(1)
})

test('a name is passed to Spotlight as text, and only if there is one', async () => {
  const mac = macWith({ '/usr/bin/mdfind': outcome('/Applications/A.app\n') })
  // The double quote is dropped, and each *, ? and backslash gets a backslash in front, so the
  // name can't end the quoted text of the query or act as a wildcard. The A.app that the search
  // returns doesn't have this name, so the result is undefined.
  expect(await appBundleId('A"* || \\?', mac)).toBeUndefined()
  expect(mac.asked).toEqual([
    ['/usr/bin/mdfind', 'kMDItemContentType == "com.apple.application-bundle" && kMDItemFSName == "A\\* || \\\\\\?.app"c'],
  ])
  // The app exists, but its file can't be read.
  expect(await appBundleId('A', mac)).toBeUndefined()
  expect(await appBundleId('Elsewhere', { ...mac, platform: 'linux' })).toBeUndefined()
  expect(await appBundleId('com.example.my-app', { ...mac, platform: 'linux' })).toBe('com.example.my-app')
  // One search came from the first lookup; the lookup of A added a search and a read that timed
  // out. The two lookups on linux ran nothing: a name stays unknown there, and an identifier is
  // returned as given.
  expect(mac.asked).toHaveLength(3)
})

const at = '2026-01-01T00:00:00.000Z'
const ids: Record<string, string> = { mail: 'com.apple.mail', notes: 'com.apple.Notes', 'com.apple.mail': 'com.apple.mail' }
const find = async (name: string) => ids[name.toLowerCase()]
const MAIL = { name: 'Mail', bundleId: 'com.apple.mail' }

// The last column is a part of the refusal, and an empty one means that there is none. A refusal
// in the chat outranks both a grant in the chat and an allow in Settings; with asksAgain it
// becomes a question. Post is matched by its bundleId, not by its name.
test.each<[string, object, 'allow' | 'ask' | 'never', string]>([
  ['nothing is said', {}, 'ask', "using Mail needs the person's yes first. Ask for Mail with ask_permission"],
  ['Settings open it', { apps: [{ name: 'mail', level: 'allow', addedAt: at }] }, 'allow', ''],
  ['Settings close it by another name', { apps: [{ ...MAIL, name: 'Post', level: 'never', addedAt: at }] }, 'never', 'marked Not allowed'],
  ['the chat has it by its identifier', chat({ appGrants: [{ app: 'com.apple.mail', grantedAt: at }] }), 'allow', ''],
  [
    'the chat was refused its identifier',
    {
      ...chat({ denials: [{ kind: 'app', target: 'com.apple.mail', deniedAt: at }], appGrants: [{ app: 'Mail', grantedAt: at }] }),
      apps: [{ name: 'Mail', level: 'allow', addedAt: at }],
    },
    'never',
    'said not now to Mail in this chat',
  ],
  [
    'the person has written a message since the chat was refused it',
    chat({ denials: [{ kind: 'app', target: 'Mail', deniedAt: at, asksAgain: true }], appGrants: [{ app: 'Mail', grantedAt: at }] }),
    'ask',
    'only if their latest message wants it',
  ],
  ['only a folder of its name was refused', chat({ denials: [{ kind: 'folder', target: 'Mail', deniedAt: at }] }), 'ask', 'yes first'],
])('whether the agent may use an app if %s', async (_, settings, level, note) => {
  createChatDisk(settings as Record<string, unknown>)
  const asker = { chatId: CHAT, sessionId: SESSION }
  expect(await appLevel(CHAT, MAIL, find)).toBe(level)
  expect((await appRefusal(CHAT, MAIL, asker, find)) ?? '').toMatch(note ? new RegExp(note) : /^$/)
  // The agent can also use the app's identifier.
  expect(await appLevel(CHAT, { name: 'com.apple.mail' }, find)).toBe(level)
})

test('an app that is granted twice keeps its first date, and loses any earlier "Not now"', async () => {
  createChatDisk(chat({ denials: [{ kind: 'app', target: 'com.apple.mail', deniedAt: at }] }))
  expect(await appDenied(CHAT, MAIL, find)).toBe(true)
  await grantApp(CHAT, ' Mail ', find)
  const held = () => readPermissionSettings().chats[CHAT]
  const [first] = held().appGrants
  expect(first).toMatchObject({ app: 'Mail', bundleId: 'com.apple.mail' })
  // The identifier finds the grant made by name, so no second one is added. The next check
  // compares with first as a whole, its date included, and the arrays must match in length.
  await grantApp(CHAT, 'com.apple.mail', find)
  await grantApp(CHAT, 'Unheard Of', find)
  expect(held()).toMatchObject({ appGrants: [first, { app: 'Unheard Of' }], denials: [] })
  expect(await appLevel(CHAT, MAIL, find)).toBe('allow')
})

// The root comes back in the spelling of the fixed list, so documents gives Documents. A whole
// path segment has to match, which leaves out Documents2, and /Volumes needs the name of a disk
// after it.
test.each([
  ['/Users/ann/Documents', '/Users/ann/Documents'],
  ['/Users/ann/documents/Taxes/2026', '/Users/ann/Documents'],
  ['/System/Volumes/Data/Users/ann/Desktop/a', '/Users/ann/Desktop'],
  ['/Users/ann/Library/Mobile Documents/com~apple~CloudDocs/a', '/Users/ann/Library/Mobile Documents'],
  ['/Volumes/Backup/a/b', '/Volumes/Backup'],
  ['/Volumes', undefined],
  ['/Users/ann/Documents2', undefined],
  ['/Users/ben/Documents', undefined],
])('macOS asks about %s as about %s', (folder, root) => {
  expect(macosGuardedRoot(folder, { home: '/Users/ann', platform: 'darwin' })).toBe(root)
  expect(macosGuardedRoot(folder, { home: '/Users/ann', platform: 'linux' })).toBeUndefined()
})

test('checking a protected folder reports when macOS asks, and waits for the answer', async () => {
  const answer = Promise.withResolvers<void>()
  // This listing hangs until answer resolves, and only onAsking resolves it. The look therefore
  // ends only if the watcher sees the prompt, which it first checks for after 400 ms; then EPERM
  // becomes 'system'.
  const open = (async () => {
    await answer.promise
    throw Object.assign(new Error('refused'), { code: 'EPERM' })
  }) as unknown as typeof opendir
  const mac = macWith({ '/usr/bin/osascript': outcome('true\n') })
  const onAsking = vi.fn<() => void>(() => answer.resolve())
  expect(await lookAsTheApp('/Users/ann/Documents/a', onAsking, mac, open)).toBe('system')
  expect([onAsking.mock.calls.length, mac.asked.length]).toEqual([1, 1])
  expect(await lookAsTheApp('/Users/ann/Library/Mail', onAsking, mac, open)).toBe('system')
  expect(await lookAsTheApp('/Users/ann/Music', onAsking, { ...mac, platform: 'linux' }, open)).toBe('other')
  expect(await lookAsTheApp('/', onAsking, mac)).toBe('open')
  expect([onAsking.mock.calls.length, mac.asked.length]).toEqual([1, 1])
  expect(macosRefusalStatus('/Users/ann/Library/Mail/V10', mac)).toBe('macos-private')
  expect(macosRefusalStatus('/Users/ann/Documents', mac)).toBe('macos-refused')
})

test('macOS is asked about the apps that it protects, and its last answer counts while it cannot answer', async () => {
  const says = (status: MacAppStatus | Error) =>
    macWith(
      { '/usr/bin/osascript': outcome('false\n') },
      { appAccess: async () => (status instanceof Error ? Promise.reject(status) : status) },
    )
  const notes = { bundleId: 'com.apple.Notes' }
  // The order matters: a failed question gives 'unknown' only while no answer about Notes is
  // remembered. 'not-asked' is returned without being kept, but 'denied' is kept and then replaces
  // a later 'unknown'. An app outside the fixed list stays 'unknown' whatever appAccess says.
  expect(await macAppStatus({ bundleId: 'com.example.other' }, {}, says('allowed'))).toBe('unknown')
  expect(await macAppStatus(notes, {}, macWith({}))).toBe('unknown')
  expect(await macAppStatus(notes, { request: true }, says(new Error('broken')))).toBe('unknown')
  expect(await macAppStatus(notes, {}, says('not-asked'))).toBe('not-asked')
  expect(await macAppStatus(notes, { request: true }, says('denied'))).toBe('denied')
  expect(await macAppStatus(notes, {}, says('unknown'))).toBe('denied')
  noteMacAppAnswer(notes.bundleId, 'allowed')
  expect(await macAppStatus(notes, {}, says('unknown'))).toBe('allowed')
  // The question itself has to wait for the prompt.
  const waiting = macWith({ '/usr/bin/osascript': outcome('true\n') }, { appAccess: () => new Promise(() => {}) })
  // The prompt is seen after 400 ms, before the patience of 2000 ms runs out with 'unknown'. The
  // remembered 'allowed' doesn't hide it, as it stands in only for 'unknown'.
  expect(await macAppStatus(notes, {}, waiting)).toBe('not-asked')
})

test('only the check that a command waits for is followed', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const asker = { chatId: CHAT, sessionId: SESSION }
  const stop = vi.fn<() => void>()
  const follow = vi.fn<() => () => void>(() => stop)
  watchForMacosAsking(asker, '/Volumes/A')()
  onTestFinished(commandLooks.from(follow).give())
  // Ending the watch at once clears its timer of 400 ms, so the follower isn't called even after
  // all timers have run.
  watchForMacosAsking(asker, '/Volumes/A')()
  vi.runAllTimers()
  expect(follow).not.toHaveBeenCalled()
  // Here the timers run before the end, so follow starts, and end has to call the stop function
  // that it returned. A remembered 'allowed' for this root would prevent that.
  const end = watchForMacosAsking(asker, '/Volumes/A')
  vi.runAllTimers()
  end()
  expect([follow.mock.calls, stop.mock.calls.length]).toEqual([[[asker, '/Volumes/A']], 1])
})

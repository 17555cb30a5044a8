/*
 * Runs the app tools against recorded program answers, so no app is touched. Each tool test goes
 * through `call`, which finds a tool by app and name, gives it a fake backend and returns either
 * its answer or its refusal, along with the arguments that the program received. Small builders
 * imitate what the helper and osascript print, and the assertions compare both directions: what
 * was handed over and what was made of the reply. The last test instead reads the script sources
 * themselves for reserved names.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { toolsOfMacApp } from '../mac-apps.ts'
import { macAppNamed } from '../../../base/mac/mac-apps.ts'
import { MacosRefused } from '../refusals.ts'
import { MAIL_SCRIPTS } from '../scripts/mail-scripts.ts'
import { MESSAGES_SCRIPTS } from '../scripts/messages-scripts.ts'
import { NOTES_SCRIPTS } from '../scripts/notes-scripts.ts'
import type { Backend, ProgramAnswer, ToolAnswer } from './define-tool.ts'
import { noteHtml } from './notes.ts'
import { RS, US } from './records.ts'
import { localIso } from './run-script.ts'

// Several tests set TZ, which would otherwise carry over into later ones.
afterEach(() => vi.unstubAllEnvs())

type Called = Partial<ToolAnswer> & { given: readonly string[] | undefined; refused?: string }
/** Calls an app's tool with the recorded answer of one program. `given` is what that program got. */
async function call(server: string, name: string, args: object, recorded: Partial<ProgramAnswer> | 'no helper' = {}): Promise<Called> {
  const app = macAppNamed(server)
  const tool = app && (await toolsOfMacApp(app)).find((each) => each.name === name)
  if (!app || !tool) throw new Error(`No ${name} in ${server}`)
  // Stays undefined unless the program is started, which is how a test can tell that a call was
  // stopped before it.
  let given: readonly string[] | undefined
  const program = async (values: readonly string[]) => {
    given = values
    // The recorded parts override a successful, silent run, so a test names only what matters to
    // it.
    return { code: 0, stdout: '', stderr: '', ...(recorded === 'no helper' ? {} : recorded) }
  }
  // With 'no helper' the key is absent altogether, which is what runHelper checks for. The
  // script's source is dropped, so `given` shows its values but not which script was chosen.
  const backend: Backend = { ...(recorded !== 'no helper' && { helper: program }), script: (_, values) => program(values) }
  try {
    const answer = await tool.call(args, { app, backend, signal: new AbortController().signal })
    // strict() rejects keys that the tool's output schema doesn't declare, and the comparison
    // catches values that parsing would change.
    expect(tool.output.strict().parse(answer.structured)).toEqual(answer.structured)
    return { given, ...answer }
  } catch (error) {
    // The reason is put in front for MacosRefused only, so expected texts such as "denied: …" also
    // prove which kind of error was thrown.
    return { given, refused: error instanceof MacosRefused ? `${error.reason}: ${error.message}` : (error as Error).message }
  }
}
const json = (value: unknown) => ({ stdout: JSON.stringify(value) })
/** What osascript prints for these records. */
const records = (...lines: string[][]) => ({ stdout: `${lines.map((fields) => fields.join(US) + RS).join('')}\n` })
/**
 * Has the shape that runScript's pattern looks for: the message after "execution error: ", then
 * the number in parentheses at the very end.
 */
const failure = (message: string, number: number) => ({ code: 1, stderr: `12:96: execution error: ${message} (${number})\n` })

test('all mistakes in a call are reported at once, and nothing runs', async () => {
  const refused = async (...[name, args]: [string, object]) => {
    const answer = await call('apple-calendar', name, args, json([]))
    expect(answer.given).toBeUndefined()
    return answer.refused
  }
  // A wrong value and a misspelled key have to show up in one message, separated by a semicolon.
  expect(await refused('list_events', { calender: 'Work', limit: 2.5 })).toMatch(/^limit: .+; .*"calender"$/)
  expect(await refused('list_events', { calendar: '', limit: 0 })).toMatch(/^calendar: .+; limit: [^;]+$/)
  // This one passes the schema and is refused by helperFlags, since the helper could take such a
  // value for a flag.
  expect(await refused('list_events', { search: '--all' })).toBe(`search can't start with "--".`)
  expect(await refused('add_event', { title: 'Choir' })).toMatch(/^start: /)
})

test('the helper is called with the flags of its commands', async () => {
  const reminders = async (args: object) => (await call('apple-reminders', 'list_reminders', args, json([]))).given?.join(' ')
  expect(await reminders({ all: false })).toBe('reminders')
  // The flags don't follow the order of the arguments above: the parsed input comes in the
  // schema's order, and the two dates are appended after the rest.
  expect(await reminders({ due_before: 'tomorrow', due_after: 'today', limit: 3, all: true })).toBe(
    'reminders --all --limit 3 --due-after today --due-before tomorrow',
  )
  // The helper answers "Milk" to "milk", which shows that the title reported is the helper's and
  // not the input.
  const added = json({ added: 'Milk', list: 'Home' })
  expect(await call('apple-reminders', 'add_reminder', { title: 'milk', due: 'today' }, added)).toMatchObject({
    structured: { reminder: { list: 'Home', title: 'Milk' } },
    text: 'Added "Milk" to Home, due today.',
  })
  expect((await call('apple-contacts', 'list_contacts', {}, 'no helper')).refused).toBe(
    "this build has no way into Contacts. Tell the person what you couldn't do.",
  )
})

// The -1728 row has a message that itself contains "(1)", "got an error:" and "execution error:".
// Only the first prefix may be cut, and only the number at the end counts. The row with a null
// code has no such pattern, so its stderr is passed on unchanged. In the last row, the tool's own
// text for 9001 replaces the script's message.
test.each<[string, Partial<ProgramAnswer>, string]>([
  ['is kept out', failure('Not authorized to send Apple events to Mail.', -1743), 'denied: macOS keeps Tesselwick from controlling Mail.'],
  ['waits', failure('Mail got an error: AppleEvent timed out.', -1712), 'timed-out: Mail took too long to answer. It may be busy'],
  ['is closed', failure("Mail got an error: Application isn't running.", -600), "Mail quit or couldn't be opened."],
  [
    'says what is wrong',
    failure('Mail got an error: Can’t get a (1) got an error: message.\nSee execution error: x.', -1728),
    'Can’t get a (1) got an error: message.\nSee execution error: x.',
  ],
  ['says nothing', { code: 1 }, 'Mail failed without saying why.'],
  ['could not start', { code: null, stderr: 'spawn osascript ENOENT' }, 'spawn osascript ENOENT'],
  ['has no such account', failure('nothing has the name x', 9001), 'Mail has no account named "Home". list_mailboxes names the accounts.'],
])('an app that %s', async (_, recorded, words) => {
  expect((await call('apple-mail', 'list_mailboxes', { account: 'Home' }, recorded)).refused).toContain(words)
})

test('times from scripts get this computer’s offset on that date', () => {
  // A zone with a half-hour offset and summer time checks the minutes, the sign and the date at
  // once: in January getTimezoneOffset gives 210, so 3 hours and 30 minutes behind.
  vi.stubEnv('TZ', 'America/St_Johns')
  expect(localIso('2026-01-14T09:05:03')).toBe('2026-01-14T09:05:03-03:30')
  expect(localIso('2026-07-14T09:05:03')).toBe('2026-07-14T09:05:03-02:30')
  vi.stubEnv('TZ', 'UTC')
  // The empty string and the one with a space fail the pattern. Month 99 passes it, but makes an
  // invalid date whose offset is NaN.
  expect(['2026-10-14T09:05:03', '', '2026-10-14 09:05:03', '2026-99-14T09:05:03'].map(localIso)).toEqual([
    '2026-10-14T09:05:03+00:00',
    null,
    null,
    null,
  ])
})

test('messages are listed newest first, and one can be read completely', async () => {
  vi.stubEnv('TZ', 'UTC')
  // An empty time stays empty instead of becoming half a date, which stands for a message without
  // one.
  const line = (id: string, time: string) => [id, 'iCloud', 'INBOX', time && `2026-10-14T${time}:00`, 'ada@a.test', 'Choir', 'true']
  // The records are printed oldest first with the undated one in front, so a limit of 2 leaves 3
  // and 2 only if sorting comes before cutting.
  const listed = await call('apple-mail', 'list_messages', { limit: 2 }, records(line('1', ''), line('2', '09:00'), line('3', '10:00')))
  expect(listed).toMatchObject({ given: ['', '', '', '2'], structured: { messages: [{ id: '3' }, { id: '2', read: true }] } })
  expect((await call('apple-mail', 'list_messages', { mailbox: 'INBOX' }, failure('', 9001))).refused).toMatch(/^name the account/)

  // A single message is printed without a closing RS. The final line break belongs to osascript's
  // output, and runScript takes off just that one.
  const read = (...rest: string[]) => ({ stdout: `${[...line('3', '10:00'), ...rest].join(US)}\n` })
  // Holds both separators, a Windows break and breaks at the end. All of it must survive except
  // the \r.
  const body = `One\r\n${US}two${RS}\n\n`
  expect(await call('apple-mail', 'read_message', { id: '3' }, read('you@a.test', 'bo@a.test', 'a.pdf, b.pdf', body))).toMatchObject({
    structured: { message: { attachments: ['a.pdf', 'b.pdf'], text: body.replace('\r', '') } },
    text: expect.stringMatching(
      /^From: .+\nTo: .+\nCc: bo@a\.test\nDate: 2026-10-14T10:00:00\+00:00\n[^]+\nMailbox: iCloud › INBOX\nAttachm/,
    ),
  })
  // Has no account, time, Cc or attachments: the mailbox then stands without an arrow, the Date
  // line stays blank, and the lines for Cc and attachments are gone.
  const local = { stdout: `${['3', '', 'Old', '', 'ada@a.test', 'Choir', 'false', 'you@a.test', '', '', 'Hi'].join(US)}\n` }
  expect((await call('apple-mail', 'read_message', { id: '3' }, local)).text).toBe(
    'From: ada@a.test\nTo: you@a.test\nDate: \nSubject: Choir\nMailbox: Old\n\nHi',
  )
  expect((await call('apple-mail', 'read_message', { id: '3', account: 'Work' }, failure('', 9003))).refused).toContain('"3" in "Work"')
  // The program prints nothing here, so the answer is built from the arguments alone.
  expect(await call('apple-mail', 'move_message', { id: '3', to_mailbox: 'Archive' })).toMatchObject({
    structured: { account: '', id: '3', mailbox: 'Archive' },
    text: 'Moved message 3 to Archive.',
  })
})

test('a mail is sent with its attachments, whose files stay until Mail has read them', async () => {
  const send = (args: object) => call('apple-mail', 'send_message', args)
  // Line breaks alone don't count as a body.
  expect((await send({ subject: 'Choir', body: '\n\n' })).refused).toBe('send_message needs a body or an attachment.')
  expect((await send({ subject: 'Choir', body: 'Hi\n' })).text).toBe('Mail is sending "Choir".')
  const sent = await send({ to: ['a@a.test', 'b@a.test'], body: 'Hi' })
  // Each list is preceded by its length: "2" and two addresses, then three empty lists as "0".
  expect([sent.text, sent.given]).toEqual([
    'Mail is sending it to a@a.test, b@a.test.',
    ['send', '', 'Hi', '', '2', 'a@a.test', 'b@a.test', '0', '0', '0'],
  ])
  const file = path.join(mkdtempSync(path.join(tmpdir(), 'handed-over-')), 'score.pdf')
  writeFileSync(file, 'music')
  // "--" is accepted here because these values go to a script as counted lists and not through
  // helperFlags.
  const { given } = await send({ attachments: [file], cc: ['--'] })
  // Deleting the original before reading the path that the script got proves that the tool handed
  // over a copy of its own.
  rmSync(file)
  // Without a body, a single line break is sent in its place. The last value is left out because
  // the copy's path isn't known beforehand.
  expect(given?.slice(0, -1)).toEqual(['send', '', '\n', '', '0', '1', '--', '0', '1'])
  expect([path.basename(given?.at(-1) ?? ''), readFileSync(given?.at(-1) ?? '', 'utf8')]).toEqual(['score.pdf', 'music'])
  expect((await call('apple-mail', 'draft_message', { subject: 'Choir' })).text).toBe(
    'Opened a new message "Choir" in Mail for the person to look over and send.',
  )
  expect(existsSync(file)).toBe(false)
})

test('notes can be found by date, read, created and extended', async () => {
  vi.stubEnv('TZ', 'UTC')
  // The fields stand in the order that noteOf reads them.
  const line = (id: string, time: string) => [id, `Note ${id}`, 'Work/Clients', 'iCloud', time && `2026-10-14T${time}:00`, 'false']
  const found = await call('apple-notes', 'search_notes', { query: 'x' }, records(line('1', ''), line('2', '09:00'), line('3', '10:00')))
  // The two empty strings are the account and folder left out, and 25 is the default limit.
  expect(found.given).toEqual(['x', '', '', '25'])
  expect(found.structured).toMatchObject({ notes: [{ id: '3' }, { id: '2' }, { id: '1' }] })
  // The body follows the sixth field and keeps its inner line break.
  const read = { stdout: `${line('2', '09:00').join(US)}${US}One\ntwo\n` }
  expect((await call('apple-notes', 'read_note', { id: '2' }, read)).text).toBe(
    'Title: Note 2\nFolder: iCloud › Work/Clients\nModified: 2026-10-14T09:00:00+00:00\nId: 2\n\nOne\ntwo',
  )
  const create = (args: object, answer = {}) => call('apple-notes', 'create_note', args, answer)
  expect((await create({ body: ' \n' })).refused).toBe('create_note needs a title, a body, or both.')
  const made = await create({ title: 'Tour' }, records(['9', 'Tour', 'Notes', 'iCloud']))
  expect([made.text, made.given]).toEqual(['Created "Tour" in iCloud › Notes. Its id is 9.', ['', '', noteHtml('', 'Tour')]])
  expect((await create({ title: 'Tour', folder: 'Gone' }, failure('', 9012))).refused).toBe(
    'The account Notes puts new notes in has no folder "Gone". list_folders lists them.',
  )
  // The empty line in the middle becomes a <br> element, while the break at the end leaves nothing
  // behind.
  expect(await call('apple-notes', 'add_to_note', { id: '9', text: 'a <b>\n\n& c\n' }, records(['9', 'Tour']))).toMatchObject({
    given: ['9', '<div>a &lt;b&gt;</div><div><br></div><div>&amp; c</div>'],
    text: 'Added to "Tour".',
  })
})

test('a message is sent by the requested service', async () => {
  const send = (args: object, answer = {}) => call('apple-messages', 'send_message', { to: '+491', ...args }, answer)
  // The text reaches the script trimmed, and leaving out sms means iMessage.
  expect(await send({ text: ' Hi \n' })).toMatchObject({
    given: ['+491', 'imessage', 'Hi'],
    structured: { sms: false, to: '+491' },
    text: 'Messages is sending it to +491 by iMessage.',
  })
  // Trimming happens before the length check, so spaces alone are refused by the schema.
  expect((await send({ text: '  ' })).refused).toMatch(/^text: /)
  // The same error number must lead to different advice, depending on the service asked for.
  expect((await send({ text: 'Hi', sms: true }, failure('', 9021))).refused).toContain('Text Message Forwarding')
  expect((await send({ text: 'Hi' }, failure('', 9021))).refused).toContain('no iMessage account')
})

// AppleScript rejects a whole script that uses one of these as a name, and only a Mac would notice.
const APPLESCRIPT_WORDS =
  'about above after against and around as at back before beginning behind below beneath beside between but by considering contain contains continue copy div does eighth else end equal equals error every exit false fifth first for fourth from front get given global id if ignoring in index instead into is it its last local me middle mod my named ninth not of on onto or out over prop property put ref reference repeat return returning script second set seventh since sixth some tell tenth that the then third through thru timeout times to transaction true try until where while whose with without'

test('scripts use no name that AppleScript reserves', () => {
  const scripts = [MAIL_SCRIPTS, NOTES_SCRIPTS, MESSAGES_SCRIPTS].flatMap((each) => Object.values<string>(each)).join('')
  // Finds names where a line defines them: handlers with their parameters, properties, loop
  // variables and set targets, including lists in braces. A target such as "name of x" is passed
  // over, because "of" isn't among the words allowed to follow.
  const given = /(?<=^ *(?:on|property|repeat with|set) )(?:\w+\([^)]*\)|(?:\w+|\{[\w, ]+\})(?= (?::|from|in|to) ))/gm
  // AppleScript ignores case in names, so they are compared in lower case. Splitting on word
  // characters also separates a handler from its parameters.
  const names = new Set(scripts.match(given)?.join(' ').toLowerCase().match(/\w+/g))
  // Guards the check below, which would pass on an empty set if the pattern stopped matching.
  expect(names).toContain('messagebyid')
  expect(APPLESCRIPT_WORDS.split(' ').filter((word) => names.has(word))).toEqual([])
})

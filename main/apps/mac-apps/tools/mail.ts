/*
 * Defines the tools that list, search, read, move, send and draft mail. Each one passes its input
 * to an AppleScript as a list of strings in a fixed order, then cuts the printed records into
 * fields by position. A change to the order in a script therefore needs the same change here. The
 * scripts report expected failures by number, and each call brings a table that turns those
 * numbers into sentences for the agent, naming the account, mailbox or id it asked for.
 */
import { constants } from 'node:fs'
import { copyFile, mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { z } from 'zod'
import { ToolRefusal } from '../refusals.ts'
import { MAIL_SCRIPTS } from '../scripts/mail-scripts.ts'
import { defineTool, type ToolContext } from './define-tool.ts'
import { listArgs, newestFirst, parseRecords, parseRecordWithText, withoutLastBreaks } from './records.ts'
import { Text } from './run-helper.ts'
import { DEFAULT_LIMIT, localIso, runScript } from './run-script.ts'

const MessageSchema = z.object({
  account: z.string(),
  date: z.string().nullable(),
  from: z.string(),
  id: z.string(),
  mailbox: z.string(),
  read: z.boolean(),
  subject: z.string(),
})
type Message = z.infer<typeof MessageSchema>
/** The number of fields in a message's record. */
const MESSAGE_FIELDS = 7

/**
 * Takes the first seven fields of a record and ignores what follows, so read_message can hand over
 * its longer record as it is. A missing field becomes an empty string, and only the exact word
 * "true" counts as read.
 */
function messageOf([id = '', account = '', mailbox = '', date = '', from = '', subject = '', read = '']: readonly string[]): Message {
  return { account, date: localIso(date), from, id, mailbox, read: read === 'true', subject }
}

/**
 * Ids stay strings of 1 to 15 digits, since the scripts take text.
 */
const Id = z
  .string()
  .regex(/^\d{1,15}$/, 'not the id of a message')
  .describe('As list_messages and search_messages print it.')
const Limit = z.int().positive().default(DEFAULT_LIMIT).describe('At most this many, the newest.')
const PLACE = {
  account: Text.optional().describe('Only this account, by its name.'),
  mailbox: Text.optional().describe('Only this mailbox of the account, which has to be named too.'),
}

type Place = { account: string; mailbox: string }
/**
 * Turns names left out into empty strings. The scripts take values by position, so a gap has to be
 * filled.
 */
const placeOf = ({ account = '', mailbox = '' }: { account?: string | undefined; mailbox?: string | undefined }): Place => ({
  account,
  mailbox,
})

/**
 * Number 9001 has two meanings. With an account, no account has that name; without one, a mailbox
 * was named but not the account it is in.
 */
const mailPlaceErrors = ({ account, mailbox }: Place) => ({
  9001: account
    ? `Mail has no account named "${account}". list_mailboxes names the accounts.`
    : `name the account that the mailbox "${mailbox}" is in. list_mailboxes names each one's.`,
  9002: `"${account}" has no mailbox named "${mailbox}". list_mailboxes lists each account's.`,
})

/**
 * The place is added only as far as it was named: mailbox INBOX and account iCloud give ' in
 * "INBOX" of "iCloud"', and neither gives nothing.
 */
function messageNotFound(id: string, { account, mailbox }: Place) {
  const place = [mailbox && `"${mailbox}"`, account && `"${account}"`].filter(Boolean).join(' of ')
  return { 9003: `no message has the id "${id}"${place && ` in ${place}`}. Ids come from list_messages and search_messages.` }
}

async function messagesOf(context: ToolContext, script: string, values: readonly string[], place: Place, limit: number) {
  const printed = await runScript(context, script, values, mailPlaceErrors(place))
  // The sorting has to come before the cut. Otherwise the limit could keep older messages that
  // were merely printed first and drop newer ones.
  return { structured: { messages: newestFirst(parseRecords(printed).map(messageOf), ({ date }) => date).slice(0, limit) } }
}

const Addresses = z.array(Text).optional()
const COMPOSED = {
  attachments: z.array(Text).optional().describe('Files, by their paths.'),
  bcc: Addresses,
  body: z.string().optional(),
  cc: Addresses,
  from: Text.optional().describe("The address to send from, one of the person's own. Mail's usual one when left out."),
  subject: z.string().optional(),
  to: Addresses.describe('Email addresses.'),
}
/**
 * sent tells which tool was used and that its script ended without an error. It doesn't mean that
 * the message was delivered.
 */
const SENT = { sent: z.boolean(), subject: z.string(), to: z.array(z.string()) }
type Composed = z.infer<z.ZodObject<typeof COMPOSED>>

/**
 * Serves both send_message and draft_message; the mode goes to the script as its first value. The
 * check for an empty message comes before the copying, so a refused call leaves no files behind.
 */
async function compose(context: ToolContext, mode: 'open' | 'send', { from = '', subject = '', to = [], ...given }: Composed) {
  const { attachments = [], bcc = [], cc = [] } = given
  const body = withoutLastBreaks(given.body ?? '')
  const isSent = mode === 'send'
  // Only sending needs content. A draft may be empty, because the person can still write it, and a
  // body of mere spaces counts as none.
  if (isSent && !body.trim() && !attachments.length) throw new ToolRefusal('send_message needs a body or an attachment.')
  const files = await keepForLater(attachments)
  // With files, the body gets one line break at its end, which keeps its last line apart from
  // them. The lists come last and in this order: to, cc, bcc, files.
  const values = [mode, subject, files.length ? `${body}\n` : body, from, ...listArgs(to, cc, bcc, files)]
  await runScript(context, MAIL_SCRIPTS.compose, values, {
    9004: "Mail has no account to send from on this Mac. The person adds one in Mail's settings.",
  })
  // Each part brings its own leading space, so it can drop out. The subject "Sums" without
  // recipients gives 'Mail is sending "Sums".', and with neither it reads 'Mail is sending it.'
  const [about, whom] = [subject && ` "${subject}"`, to.length ? ` to ${to.join(', ')}` : '']
  return {
    structured: { sent: isSent, subject, to },
    text: isSent
      ? `Mail is sending${about || ' it'}${whom}.`
      : `Opened a new message${about}${whom} in Mail for the person to look over and send.`,
  }
}

export const MAIL_TOOLS = [
  defineTool({
    name: 'list_mailboxes',
    description: 'Every mailbox, with its account and how many messages in it are unread.',
    input: { account: PLACE.account },
    output: { mailboxes: z.array(z.object({ account: z.string(), mailbox: z.string(), unread: z.number() })) },
    readOnly: true,
    async run({ account = '' }, context) {
      const printed = await runScript(context, MAIL_SCRIPTS.mailboxes, [account], mailPlaceErrors({ account, mailbox: '' }))
      // A count that is empty or not a number becomes 0, since the output needs a number.
      const mailboxes = parseRecords(printed).map(([owner = '', mailbox = '', unread = '']) => ({
        account: owner,
        mailbox,
        unread: Number(unread) || 0,
      }))
      return { structured: { mailboxes } }
    },
  }),
  defineTool({
    name: 'list_messages',
    description: 'Messages, newest first, of every account unless one is named. It is much quicker in one mailbox.',
    input: { ...PLACE, limit: Limit, unread: z.boolean().optional().describe('Only unread ones.') },
    output: { messages: z.array(MessageSchema) },
    readOnly: true,
    run({ limit, unread, ...named }, context) {
      const place = placeOf(named)
      // The flag for unread messages is "1" or an empty string, because a script's arguments are
      // all text.
      const values = [place.account, place.mailbox, unread ? '1' : '', String(limit)]
      return messagesOf(context, MAIL_SCRIPTS.list, values, place, limit)
    },
  }),
  defineTool({
    name: 'search_messages',
    description: 'Messages whose subject or sender holds the query, newest first, in every account unless one is named.',
    input: { ...PLACE, limit: Limit, query: Text },
    output: { messages: z.array(MessageSchema) },
    readOnly: true,
    run({ limit, query, ...named }, context) {
      const place = placeOf(named)
      // The query comes first here, so account, mailbox and limit each stand one place later than
      // the query does.
      return messagesOf(context, MAIL_SCRIPTS.search, [query, place.account, place.mailbox, String(limit)], place, limit)
    },
  }),
  defineTool({
    name: 'read_message',
    description: 'One message with its text. Found quickest with the account and mailbox that it was listed with.',
    input: { ...PLACE, id: Id },
    output: {
      message: MessageSchema.extend({ attachments: z.array(z.string()), cc: z.string(), text: z.string(), to: z.string() }),
    },
    readOnly: true,
    async run({ id, ...named }, context) {
      const place = placeOf(named)
      const errors = { ...mailPlaceErrors(place), ...messageNotFound(id, place) }
      const printed = await runScript(context, MAIL_SCRIPTS.read, [id, place.account, place.mailbox], errors)
      // The record has 7 + 4 = 11 fields: those of a message, then to, cc, the attachments' names
      // and the text.
      const record = parseRecordWithText(printed, MESSAGE_FIELDS + 4)
      const [to = '', cc = '', names = '', text = ''] = record.slice(MESSAGE_FIELDS)
      // The names arrive as one string: "a.pdf, b.pdf" gives two. The empty case is handled apart,
      // because splitting an empty string would give a list with one empty name.
      const message = { ...messageOf(record), attachments: names ? names.split(', ') : [], cc, text, to }
      const { account, date, from, mailbox, subject } = message
      // The agent reads this text laid out like a mail, while the structured answer has the same
      // values as fields. The lines for Cc and attachments appear only if there is something to
      // show.
      const lines = [
        `From: ${from}`,
        `To: ${to}`,
        ...(cc ? [`Cc: ${cc}`] : []),
        `Date: ${date ?? ''}`,
        `Subject: ${subject}`,
        `Mailbox: ${account && `${account} › `}${mailbox}`,
        ...(names ? [`Attachments: ${names}`] : []),
        '',
        text,
      ]
      return { structured: { message }, text: lines.join('\n') }
    },
  }),
  defineTool({
    name: 'move_message',
    description: 'Move a message to another mailbox of its account, such as its archive or trash.',
    input: { ...PLACE, id: Id, to_mailbox: Text },
    output: { account: z.string(), id: z.string(), mailbox: z.string() },
    readOnly: false,
    async run({ id, to_mailbox: target, ...named }, context) {
      const place = placeOf(named)
      // The three sources of errors use different numbers, so none replaces another when they are
      // merged.
      const printed = await runScript(context, MAIL_SCRIPTS.move, [id, place.account, place.mailbox, target], {
        ...mailPlaceErrors(place),
        ...messageNotFound(id, place),
        9005: `the message's account has no mailbox named "${target}". list_mailboxes lists each account's.`,
      })
      // If the script prints no record, the mailbox falls back to the name asked for, and the
      // sentence leaves the account out.
      const [[account = '', mailbox = target] = []] = parseRecords(printed)
      return { structured: { account, id, mailbox }, text: `Moved message ${id} to ${mailbox}${account && ` in ${account}`}.` }
    },
  }),
  defineTool({
    name: 'send_message',
    description: 'Send an email. Send only what the person asked you to send, worded as they saw it.',
    input: COMPOSED,
    output: SENT,
    readOnly: false,
    files: ['attachments'],
    run: (values, context) => compose(context, 'send', values),
  }),
  defineTool({
    name: 'draft_message',
    description: 'Open a new email in Mail, for the person to look over and send.',
    input: COMPOSED,
    output: SENT,
    readOnly: false,
    files: ['attachments'],
    // Takes the same input as send_message, but the mode "open" makes the answer say sent: false.
    run: (values, context) => compose(context, 'open', values),
  }),
]

/**
 * Copies the files that Mail attaches. Mail reads them in its own time, long after the call for which they were made available. macOS
 * clears the temporary folder by itself, and on a Mac's disk a copy takes no extra space.
 */
const keepForLater = (files: readonly string[]): Promise<string[]> =>
  Promise.all(
    files.map(async (file) => {
      // Separate folders let two files of the same name both keep it.
      const copy = path.join(await mkdtemp(path.join(tmpdir(), 'tesselwick-mail-')), path.basename(file))
      // COPYFILE_EXCL makes the copy fail rather than overwrite a file. COPYFILE_FICLONE asks the
      // disk to share the contents, and falls back to an ordinary copy where it can't.
      await copyFile(file, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
      return copy
    }),
  )

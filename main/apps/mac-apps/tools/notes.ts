/*
 * Turns requests about notes into script runs and the printed records back into checked objects.
 * Arguments go to a script by position, with an empty string for an account or folder left out.
 * Listings come back as records that are parsed, sorted and cut here, while a single note comes
 * back with its body as the last field and is parsed apart. Text written to a note is first made
 * into HTML, and error numbers raised by the scripts become sentences that name the next step.
 */
import { z } from 'zod'
import { ToolRefusal } from '../refusals.ts'
import { NOTES_SCRIPTS } from '../scripts/notes-scripts.ts'
import { defineTool } from './define-tool.ts'
import { newestFirst, parseRecords, parseRecordWithText, withoutLastBreaks } from './records.ts'
import { Text } from './run-helper.ts'
import { DEFAULT_LIMIT, localIso, runScript } from './run-script.ts'

const NoteSchema = z.object({
  account: z.string(),
  folder: z.string(),
  id: z.string(),
  locked: z.boolean(),
  modified: z.string().nullable(),
  name: z.string(),
})
type Note = z.infer<typeof NoteSchema>
/** The number of fields in a note's record. */
const NOTE_FIELDS = 6

/**
 * The order of the names is the order in which the scripts print the fields, so both must change
 * together. Missing fields become empty strings, and anything after the sixth is ignored, which
 * lets read_note pass a record with its body.
 */
function noteOf([id = '', name = '', folder = '', account = '', modified = '', locked = '']: readonly string[]): Note {
  // An empty or malformed time becomes null here, which newestFirst then puts last.
  return { account, folder, id, locked: locked === 'true', modified: localIso(modified), name }
}

/**
 * Sorting comes before the cut, so a limit of 2 keeps the two last changed and not the first two
 * printed.
 */
const notesOf = (printed: string, limit: number): Note[] =>
  newestFirst(parseRecords(printed).map(noteOf), ({ modified }) => modified).slice(0, limit)

const NotesAccount = Text.optional().describe('The account to look in, by its name; the one Notes puts new notes in when left out.')
const Folder = Text.optional().describe('A folder as a path from its account, as list_folders prints it (Work/Clients).')
const Limit = z.int().positive().default(DEFAULT_LIMIT).describe('At most this many, the last changed.')
const Id = Text.describe('As list_notes and search_notes print it.')

/**
 * An empty account stands for the one Notes puts new notes in, so the folder message describes it
 * in words instead of quoting an empty name.
 */
const notesPlaceErrors = (account: string, folder: string) => ({
  9011: `Notes has no account named "${account}". list_folders names each account's folders.`,
  9012: `${account ? `"${account}"` : 'The account Notes puts new notes in'} has no folder "${folder}". list_folders lists them.`,
})

const noteErrors = (id: string) => ({
  9013: `no note has the id "${id}". Ids come from list_notes and search_notes.`,
  9014: 'that note is locked, so only the person can open it, in Notes.',
  9015: "that note has attachments, which adding to it through Notes' scripting would drop. Make a new note instead, or ask the person to add to it.",
})

/** Notes stores HTML with one element per line. The first line is the note's title. */
export function noteHtml(body: string, title?: string): string {
  // An empty body must give no lines: splitting '' would give one empty string and so a stray
  // blank line under the title. Matching \r\n before a lone \r keeps a Windows break from counting
  // twice.
  const lines = body ? body.split(/\r\n?|\n/) : []
  // An empty line gets a <br> as its content. Title "Tour" with body "a\n\nb" becomes a heading
  // element, then <div>a</div><div><br></div><div>b</div>.
  return [
    ...(title === undefined ? [] : [`<div><h1>${escaped(title)}</h1></div>`]),
    ...lines.map((line) => `<div>${escaped(line) || '<br>'}</div>`),
  ].join('')
}

/**
 * The ampersand goes first, or the entities made by the later steps would be escaped again. HTML
 * collapses runs of spaces, so leading ones and runs of two or more become &nbsp;, while a single
 * space between words stays: " a  b c" gives "&nbsp;a&nbsp;&nbsp;b c".
 */
const escaped = (text: string) =>
  text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll(/^ +| {2,}/g, (spaces) => '&nbsp;'.repeat(spaces.length))

export const NOTES_TOOLS = [
  defineTool({
    name: 'list_folders',
    description: 'Every folder as a path, with its account and how many notes it has.',
    input: { account: Text.optional().describe('Only the folders of this account, by its name.') },
    output: { folders: z.array(z.object({ account: z.string(), folder: z.string(), notes: z.number() })) },
    readOnly: true,
    async run({ account = '' }, context) {
      // This tool takes no folder, so the folder in the error messages is left empty.
      const printed = await runScript(context, NOTES_SCRIPTS.folders, [account], notesPlaceErrors(account, ''))
      // A count that isn't a number becomes 0, since NaN would not pass the output schema.
      const folders = parseRecords(printed).map(([owner = '', folder = '', notes = '']) => ({
        account: owner,
        folder,
        notes: Number(notes) || 0,
      }))
      return { structured: { folders } }
    },
  }),
  defineTool({
    name: 'list_notes',
    description: 'Notes of an account or of one of its folders, the last changed first.',
    input: { account: NotesAccount, folder: Folder, limit: Limit },
    output: { notes: z.array(NoteSchema) },
    readOnly: true,
    async run({ account = '', folder = '', limit }, context) {
      const printed = await runScript(context, NOTES_SCRIPTS.list, [account, folder], notesPlaceErrors(account, folder))
      return { structured: { notes: notesOf(printed, limit) } }
    },
  }),
  defineTool({
    name: 'search_notes',
    description: 'Notes whose title or text holds the query, the last changed first.',
    input: { account: NotesAccount, folder: Folder, limit: Limit, query: Text },
    output: { notes: z.array(NoteSchema) },
    readOnly: true,
    async run({ account = '', folder = '', limit, query }, context) {
      // The query comes first here, unlike in list_notes, and the limit goes along as text. The
      // result is still sorted and cut afterwards.
      const values = [query, account, folder, String(limit)]
      const printed = await runScript(context, NOTES_SCRIPTS.search, values, notesPlaceErrors(account, folder))
      return { structured: { notes: notesOf(printed, limit) } }
    },
  }),
  defineTool({
    name: 'read_note',
    description: 'One note with its text.',
    input: { id: Id },
    output: { note: NoteSchema.extend({ text: z.string() }) },
    readOnly: true,
    async run({ id }, context) {
      // The body is the seventh field. Asking for seven keeps separator characters inside the body
      // from splitting it.
      const record = parseRecordWithText(await runScript(context, NOTES_SCRIPTS.read, [id], noteErrors(id)), NOTE_FIELDS + 1)
      const note = { ...noteOf(record), text: record[NOTE_FIELDS] ?? '' }
      // The account and its arrow appear only if the account isn't empty.
      const lines = [
        `Title: ${note.name}`,
        `Folder: ${note.account && `${note.account} › `}${note.folder}`,
        `Modified: ${note.modified ?? ''}`,
        `Id: ${note.id}`,
        '',
        note.text,
      ]
      return { structured: { note }, text: lines.join('\n') }
    },
  }),
  defineTool({
    name: 'create_note',
    description: 'Make a note, in the folder for new notes unless one is named. Without a title, its first line is its name.',
    input: { account: NotesAccount, body: z.string().optional(), folder: Folder, title: Text.optional() },
    output: { note: NoteSchema.pick({ account: true, folder: true, id: true, name: true }) },
    readOnly: false,
    async run({ account: wanted = '', body: given = '', folder: place = '', title }, context) {
      // Breaks at the end would otherwise become blank lines in the note.
      const body = withoutLastBreaks(given)
      // Only a body without a title has to hold more than whitespace: " \n" alone is refused, but
      // passes beside a title.
      if (title === undefined && !body.trim()) throw new ToolRefusal('create_note needs a title, a body, or both.')
      const values = [wanted, place, noteHtml(body, title)]
      const printed = await runScript(context, NOTES_SCRIPTS.create, values, notesPlaceErrors(wanted, place))
      // If the script prints no record, the answer falls back on the title and folder asked for,
      // and the id is empty. The defaults replace missing fields only, not fields printed as
      // empty.
      const [[id = '', name = title ?? '', folder = place, account = ''] = []] = parseRecords(printed)
      return {
        structured: { note: { account, folder, id, name } },
        text: `Created "${name}" in ${account && `${account} › `}${folder}. Its id is ${id}.`,
      }
    },
  }),
  defineTool({
    name: 'add_to_note',
    description: "Add text at a note's end.",
    input: { id: Id, text: Text },
    output: { note: NoteSchema.pick({ id: true, name: true }) },
    readOnly: false,
    async run({ id: wanted, text }, context) {
      const values = [wanted, noteHtml(withoutLastBreaks(text))]
      // Without a printed record, the id that was asked for also serves as the name in the answer.
      const [[id = wanted, name = wanted] = []] = parseRecords(await runScript(context, NOTES_SCRIPTS.append, values, noteErrors(wanted)))
      return { structured: { note: { id, name } }, text: `Added to "${name}".` }
    },
  }),
]

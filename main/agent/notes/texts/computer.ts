import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { canUse } from '../../../agent-tools/capabilities/abilities.ts'
import { MAC_APPS } from '../../../base/mac/mac-apps.ts'
import { FOLDER_VARIABLES } from '../../../permissions/places/folder-variables.ts'
import { line, systemNote } from '../../../base/turns/system-note.ts'

// Tells the agent about the computer that it works on, when a session begins and again when something changes.

/** The facts that name a folder, with the shell's variable for it, in the order in which they are told. */
export const VARIABLE_FOLDERS = [
  { fact: 'outputFolder', name: "The user's Tesselwick folder for finished work", variable: FOLDER_VARIABLES.files },
  { fact: 'workFolder', name: "This chat's work folder", variable: FOLDER_VARIABLES.work },
  { fact: 'chatsFolder', name: "The records of the user's chats", variable: FOLDER_VARIABLES.chats },
  { fact: 'skillsFolder', name: "The workspace's skills", variable: FOLDER_VARIABLES.workspaceSkills },
] as const

export const folderLines = (facts: DataParts['environmentChange']): string[] =>
  VARIABLE_FOLDERS.flatMap(({ fact, name, variable }) => (facts[fact] ? [`- ${name} (\`$${variable}\`): \`${line(facts[fact])}\``] : []))

/** The fact that the chat has its own temporary folder. */
export const OWN_TEMP = { temporaryFiles: 'own' }
export const temporaryFilesLine = ({ temporaryFiles }: DataParts['environmentChange']): string | undefined =>
  temporaryFiles === OWN_TEMP.temporaryFiles
    ? "`/tmp`, also called `/var/tmp`, is a folder of this chat and its tasks alone. Your shell, programs, file tools and pages, and links in your replies, all know it by that name; it is emptied once the chat has rested for 30 days. Of the computer's own `/tmp` you find only what the user gave you or names, at its path; a single file of it can be written, not replaced or renamed."
    : undefined

/** The fact that nothing can take back what programs change. */
export const PROGRAMS_NOT_UNDONE = { programChanges: 'not undone' }
export const programChangesLine = ({ programChanges }: DataParts['environmentChange']): string | undefined =>
  programChanges === PROGRAMS_NOT_UNDONE.programChanges
    ? 'What a program changes in the user’s files can’t be taken back on this computer. Copy a file before a program changes it.'
    : undefined

/** Returns advice for one platform. The system prompt is the same everywhere, so it can't hold this. */
export function platformGuidance(platform: string | undefined): string | undefined {
  if (platform === 'darwin') {
    if (!canUse('tesselwick app')) return undefined
    const names = MAC_APPS.map(({ name }) => name).join(', ')
    const servers = MAC_APPS.map(({ server }) => `\`${server}\``).join(', ')
    return `The Mac's own ${names} are apps like any other (${servers}), set up from \`tesselwick app catalog\`.`
  }
  return platform === 'win32' ? WINDOWS : undefined
}

const WINDOWS = [
  'The shell spells a Windows path the POSIX way (`C:\\Users\\sam` is `/c/Users/sam`); when you name a path to the user, write it the Windows way.',
  "Paths you pass a program as arguments are converted, but paths written inside a script's own code are not: write those the Windows way.",
  '`/tmp` in the shell is the temp folder (`%TEMP%`); a script gets it from its language (`tempfile.gettempdir()`, `os.tmpdir()`, `$env:TEMP`) rather than writing `/tmp`.',
  "`tasklist` lists every process on the computer; a program you start (PowerShell's `Get-Process` included) may see only its own.",
].join(' ')

export function environmentChangeModelNote(change: DataParts['environmentChange']): string | undefined {
  const { commands, computer, homeFolder, imageOptions, platform, timeZone } = change
  const folders = folderLines(change)
  const [temporary, programs] = [temporaryFilesLine(change), programChangesLine(change)]
  const facts = [
    computer && `- The computer: ${line(computer)}`,
    timeZone && `- Time zone: ${line(timeZone)}`,
    homeFolder && `- The user's home folder: \`${line(homeFolder)}\``,
    ...folders,
    temporary && `- ${temporary}`,
    programs && `- ${programs}`,
    commands !== undefined &&
      (commands ? `- Commands beyond the bash tool's list:\n${commands}` : '- Your shell has only the commands the bash tool lists.'),
    imageOptions !== undefined && `- For \`generate_image\`: ${imageOptions}`,
  ].filter(Boolean)
  if (!facts.length) return undefined
  // If only the work folder differs, the chat is a branch, and its files are still where the note on the branch says.
  const haveMoved = VARIABLE_FOLDERS.some(({ fact }) => fact !== 'workFolder' && change[fact])
  const lines = [
    'These facts about the computer changed since the system information above was written, which they supersede:',
    ...facts,
    computer || homeFolder
      ? 'Paths named earlier in this conversation may belong to the computer it ran on before; check one before you rely on it.'
      : haveMoved &&
        'Paths named earlier in this conversation, such as the files the user sent, may point where these folders were before; look under the new ones instead.',
    platformGuidance(platform),
  ]
  return systemNote`${lines.filter(Boolean).join('\n')}`
}

type FolderChange = DataParts['folderChanges']['added'][number]

export function folderChangesModelNote(
  { added, removed }: DataParts['folderChanges'],
  shellPath: (hostPath: string) => string = (hostPath) => hostPath,
): string | undefined {
  const named = ({ agentPath, path }: FolderChange) => `- "${line(lastSegment(path))}" at \`${line(agentPath ?? shellPath(path))}\``
  const given = added.filter(({ isAnswered }) => !isAnswered)
  const paragraphs = [
    given.length > 0 && [
      'You have been given these folders since your last activity. They are ready to read now, alongside the ones your folders context lists:',
      ...given.map(named),
    ],
    removed.length > 0 && [
      'These folders were taken back from this chat since your last activity, so do not attempt to read or search them:',
      ...removed.map(named),
    ],
  ].filter((lines) => lines !== false)
  return paragraphs.length ? systemNote`${paragraphs.map((lines) => lines.join('\n')).join('\n\n')}` : undefined
}

const lastSegment = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path

/** Tells the agent that the date changed during the session. */
export function dateChangeModelNote({ date }: DataParts['dateChange']): string {
  return systemNote`The date changed while this session went on. Today is ${dayInWords(date)}, which supersedes the date above.`
}

const DAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']
const MONTHS = 'January February March April May June July August September October November December'.split(' ')

/**
 * Formats 2026-05-04 as "Monday, May 4, 2026". Uses names of its own, because a system update could change how the system formats dates.
 */
export function dayInWords(key: string): string {
  const day = new Date(`${key}T00:00:00Z`)
  if (Number.isNaN(day.getTime())) return line(key)
  return `${DAYS[day.getUTCDay()]}, ${MONTHS[day.getUTCMonth()]} ${day.getUTCDate()}, ${day.getUTCFullYear()}`
}

/** Returns the date as records store it, in the given time zone or else in the computer's own. */
export function contextDateKey(at: Date, timeZone?: string): string {
  const there = timeZone === undefined ? undefined : dayIn(timeZone, at)
  return there ?? [at.getFullYear(), at.getMonth() + 1, at.getDate()].map((part) => String(part).padStart(2, '0')).join('-')
}

function dayIn(timeZone: string, at: Date): string | undefined {
  try {
    const format = new Intl.DateTimeFormat('en', { day: '2-digit', month: '2-digit', timeZone, year: 'numeric' })
    const parts = new Map(format.formatToParts(at).map(({ type, value }) => [type, value]))
    return [parts.get('year'), parts.get('month'), parts.get('day')].join('-')
  } catch {
    return undefined
  }
}

import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { stripTypeScriptTypes } from 'node:module'
import path from 'node:path'
import type { HistoryBlock, InputFrame } from './frames.ts'

/** What the stand-in for Claude Code answers a request to the model with. The first whose `when` fits is taken, else it repeats what was said. */
export type FakeReply = {
  /** Words in what was said last, tool results included. */
  when?: string
  thinking?: string
  text?: string
  /** Calls of the app's tools, by the app's names. */
  calls?: { id: string; name: string; input: Record<string, unknown> }[]
  search?: { id: string; query: string; summary: string; sources: { title: string; url: string }[] }
  /** A reply that fails with this kind and status, in the middle if it has text. */
  failure?: { kind: string; status: number; message: string }
  /** What it does after its text in place of ending. */
  trouble?: 'damaged-line' | 'dies' | 'floods' | 'half-line' | 'hangs' | 'long-line'
}

export type FakeAccount = { loggedIn: boolean; authMethod?: string; email?: string; subscriptionType?: string }

export type FakeScript = {
  version: string
  replies: FakeReply[]
  /** Who is signed in as it first runs. A sign-in or sign-out changes it. */
  account: FakeAccount
  /** What "auth status --text" prints. */
  statusText: string
  models: { value: string; resolvedModel?: string; displayName?: string; supportedEffortLevels?: string[] }[]
  /** Context windows by the models' values. */
  windows: Record<string, number>
  usage: unknown
  /** A report that comes with each reply. */
  rateLimit?: { status: string; rateLimitType?: string; resetsAt?: number; utilization?: number }
  /** The person has approved the sign-in that waits in their browser. */
  isApproved?: boolean
  /** Neither the end of its input nor a signal to end moves it. */
  isStubborn?: boolean
}

/** What it noted: its starts, what it read, what the model was asked, and what came of tools. */
export type FakeNote =
  | { type: 'start'; pid: number; args: string[]; cwd: string; env: Record<string, string>; started?: Record<string, unknown> }
  | { type: 'initialize'; request: Record<string, unknown> }
  | { type: 'tools'; tools: { name: string; description?: string; inputSchema: object }[] }
  | { type: 'frame'; frame: InputFrame }
  | { type: 'control'; request: { subtype: string } & Record<string, unknown> }
  | { type: 'asked'; conversation: { role: 'user' | 'assistant'; content: HistoryBlock[] | string }[] }
  | { type: 'tool-result'; id: string; result: { content: { type: string; text?: string }[]; isError?: boolean } }
  | { type: 'out-of-order' }
  | { type: 'end' }

export type FakeProgram = {
  executablePath: string
  /** The next request is answered by this. */
  change(script: Partial<FakeScript>): void
  notes(): FakeNote[]
  notesOf<Type extends FakeNote['type']>(type: Type): Extract<FakeNote, { type: Type }>[]
}

// Stripped once here rather than at each start, which would cost more than all that the program does.
const speaker = stripTypeScriptTypes(readFileSync(path.join(import.meta.dirname, 'speak-as-claude-code.fixture.ts'), 'utf8'))

/** Starts the speaker, and answers by itself what is asked of the account, which needs no Node.js. */
const programIn = (folder: string) => `#!/bin/sh
folder='${folder}'
[ "$1" = auth ] || FAKE_FOLDER="$folder" exec '${process.execPath}' "$folder/speak.mjs" "$@"
echo '{"type":"start","pid":'$$',"args":["auth"],"cwd":"","env":{}}' >> "$folder/notes.jsonl"
configDir="\${CLAUDE_CONFIG_DIR:-$folder}"
account="$configDir/fake-account.json"
if [ "$2" = logout ]; then
  mkdir -p "$configDir"
  echo '{"loggedIn":false}' > "$account"
  exit
fi
[ -f "$account" ] || account="$folder/account.json"
if [ "$3" = --text ]; then cat "$folder/status.txt"; else cat "$account"; fi
grep -q '"loggedIn":true' "$account"
`

/** Puts a program into `folder` that speaks as Claude Code does and says what the test wants. */
export function createFakeProgram(folder: string, first: Partial<FakeScript> = {}): FakeProgram {
  mkdirSync(folder, { recursive: true })
  const [executablePath, notesFile] = ['claude', 'notes.jsonl'].map((name) => path.join(folder, name))
  let script: FakeScript = {
    version: '2.1.300',
    replies: [],
    account: { loggedIn: true, authMethod: 'claude.ai', email: 'ada@example.com', subscriptionType: 'max' },
    statusText: 'Login method: Claude Max account\nEmail: ada@example.com\n',
    models: [{ value: 'default' }, { value: 'claude-opus-4-8', resolvedModel: 'claude-opus-4-8' }],
    windows: {},
    usage: { rate_limits: {} },
  }
  // The program may read at any time, and must never find half a file.
  const put = (name: string, text: string) => {
    writeFileSync(path.join(folder, 'next'), text)
    renameSync(path.join(folder, 'next'), path.join(folder, name))
  }
  const change = (changes: Partial<FakeScript>) => {
    script = { ...script, ...changes }
    put('account.json', JSON.stringify(script.account))
    put('status.txt', script.statusText)
    put('script.json', JSON.stringify(script))
  }
  change(first)
  writeFileSync(path.join(folder, 'speak.mjs'), speaker)
  writeFileSync(executablePath, programIn(folder))
  chmodSync(executablePath, 0o755)

  const notes = () =>
    existsSync(notesFile)
      ? readFileSync(notesFile, 'utf8')
          .split('\n')
          .slice(0, -1)
          .map((line) => JSON.parse(line) as FakeNote)
      : []
  const isOf =
    <Type extends FakeNote['type']>(type: Type) =>
    (note: FakeNote): note is Extract<FakeNote, { type: Type }> =>
      note.type === type
  return { executablePath, change, notes, notesOf: (type) => notes().filter(isOf(type)) }
}

import { chmodSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { stripTypeScriptTypes } from 'node:module'
import path from 'node:path'
import type { HistoryBlock, InputFrame } from './frames.ts'

/**
 * How the fake Claude Code answers a request to the model. The first reply whose `when` matches is used. Without one, it repeats what was
 * said.
 */
export type FakeReply = {
  /** Words in the last message, including tool results. */
  when?: string
  thinking?: string
  text?: string
  /** Calls of the app's tools, by the names that the app gives them. */
  calls?: { id: string; name: string; input: Record<string, unknown> }[]
  search?: { id: string; query: string; summary: string; sources: { title: string; url: string }[] }
  /** Makes the reply fail with this kind and status, or in the middle if it has text. */
  failure?: { kind: string; status: number; message: string }
  /** What the program does after its text, instead of ending the reply. */
  trouble?: 'damaged-line' | 'dies' | 'floods' | 'half-line' | 'hangs' | 'long-line'
}

export type FakeAccount = { loggedIn: boolean; authMethod?: string; email?: string; subscriptionType?: string }

export type FakeScript = {
  version: string
  replies: FakeReply[]
  /** The account at the first run. Signing in or out changes it. */
  account: FakeAccount
  /** The output of "auth status --text". */
  statusText: string
  models: { value: string; resolvedModel?: string; displayName?: string; supportedEffortLevels?: string[] }[]
  /** The sizes of the context windows, by model. */
  windows: Record<string, number>
  usage: unknown
  /** A report that is sent with each reply. */
  rateLimit?: { status: string; rateLimitType?: string; resetsAt?: number; utilization?: number }
  /** A sign-in doesn't have its link yet. */
  hasNoLink?: boolean
  /** The person has approved the sign-in in their browser. */
  isApproved?: boolean
  /** The program ignores the end of its input and the signal to end. */
  isStubborn?: boolean
}

/** What the program recorded: its starts, its input, the requests to the model, and the results of tools. */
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
  /** Applies from the next request on. */
  change(script: Partial<FakeScript>): void
  notes(): FakeNote[]
  notesOf<Type extends FakeNote['type']>(type: Type): Extract<FakeNote, { type: Type }>[]
}

// Strip the types once here. Doing it at each start would take longer than everything else that the program does.
const speaker = stripTypeScriptTypes(readFileSync(path.join(import.meta.dirname, 'speak-as-claude-code.fixture.ts'), 'utf8'))

/** Starts the fake Claude Code. Answers requests about the account itself, because they don't need Node.js. */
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

/** Creates a program in `folder` that behaves like Claude Code and says what the test wants. */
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
  // Replace the file in one step, because the program may read it at any time.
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

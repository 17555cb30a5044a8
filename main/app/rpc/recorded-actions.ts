import path from 'node:path'
import { z } from 'zod'
import type { WindowAction } from '../windows/page/window-action.ts'

/** What the person did by a procedure, as the Activity screen shows it. */
export type ProcedureAction =
  | { kind: 'setting'; name: string; value: string }
  | { kind: 'copy' | 'move'; from: string; names: string[]; to: string }
  | { kind: 'new-folder'; path: string }
  | { kind: 'rename'; from: string; to: string }
  | { kind: 'trash'; paths: string[] }
  | { kind: 'edit'; path: string }

/** Reads a call that succeeded. What does not fit its schemas is recorded as nothing. */
type Recorder = (input: unknown, output: unknown) => ProcedureAction[]

function recorder<Input, Output>(
  inputSchema: z.ZodType<Input>,
  outputSchema: z.ZodType<Output>,
  actionsOf: (input: Input, output: Output) => ProcedureAction[],
): Recorder {
  return (given, answered) => {
    const [input, output] = [inputSchema.safeParse(given), outputSchema.safeParse(answered)]
    return input.success && output.success ? actionsOf(input.data, output.data) : []
  }
}

const setting = <Input>(name: string, schema: z.ZodType<Input>, valueOf: (input: Input) => string): Recorder =>
  recorder(schema, z.unknown(), (input) => [{ kind: 'setting', name, value: valueOf(input) }])
const inWords = (isOn: boolean) => (isOn ? 'On' : 'Off')
const onOff = (name: string): Recorder => setting(name, z.object({ enabled: z.boolean() }), ({ enabled }) => inWords(enabled))
const wordsIn = (words: Record<string, string>, value: string) => (Object.hasOwn(words, value) ? words[value] : value)

const NOTIFICATION_MODES = { always: 'Always', never: 'Never', unfocused: 'When the app is in the background' }
const RELEASE_CHANNELS = { stable: 'Stable', beta: 'Beta', nightly: 'Nightly' }
const THEMES = { system: 'System', light: 'Light', dark: 'Dark' }

const ofPath = z.object({ path: z.string() })

/** A copy or a move into a folder: one action for each folder that things came from, in the order first seen. */
export const placing = (kind: 'copy' | 'move'): Recorder =>
  recorder(z.object({ folder: z.string() }), z.object({ placed: z.array(z.object({ from: z.string() })) }), ({ folder }, { placed }) =>
    Array.from(
      Map.groupBy(placed, ({ from }) => path.dirname(from)),
      ([from, things]) => ({ kind, from, names: things.map((thing) => path.basename(thing.from)), to: folder }),
    ),
  )

/** The procedures that are something the person did, by path. */
export const ROUTES: ReadonlyMap<string, Recorder> = new Map([
  ['dictation.setSounds', setting('Dictation sounds', z.object({ on: z.boolean() }), ({ on }) => inWords(on))],
  ['files.copyInto', placing('copy')],
  [
    'files.duplicate',
    recorder(ofPath, ofPath, (input, output) => [
      { kind: 'copy', from: path.dirname(input.path), names: [path.basename(input.path)], to: path.dirname(output.path) },
    ]),
  ],
  ['files.moveInto', placing('move')],
  ['files.newFolder', recorder(z.unknown(), ofPath, (_, output) => [{ kind: 'new-folder', path: output.path }])],
  [
    'files.rename',
    recorder(ofPath, ofPath, (input, output) =>
      input.path === output.path ? [] : [{ kind: 'rename', from: input.path, to: output.path }],
    ),
  ],
  ['files.trash', recorder(ofPath, z.unknown(), (input) => [{ kind: 'trash', paths: [input.path] }])],
  ['files.write', recorder(ofPath, z.object({ ok: z.literal(true) }), (input) => [{ kind: 'edit', path: input.path }])],
  [
    'preferences.setAgentCompletionNotifications',
    setting('Notify when tasks finish', z.object({ mode: z.string() }), ({ mode }) => wordsIn(NOTIFICATION_MODES, mode)),
  ],
  ['preferences.setBlockAds', onOff('Block ads')],
  [
    'preferences.setDefaultModelURI',
    setting('Default model', z.object({ modelURI: z.string() }), ({ modelURI }) => modelURI.split('?', 1)[0]),
  ],
  ['preferences.setDeveloperMode', onOff('Developer mode')],
  [
    'preferences.setReleaseChannel',
    setting('Release channel', z.object({ channel: z.string().optional() }), ({ channel }) =>
      channel === undefined ? 'Default' : wordsIn(RELEASE_CHANNELS, channel),
    ),
  ],
  ['preferences.setRunProgramsWithoutSandbox', onOff('Run programs without a sandbox')],
  ['preferences.setShareActionsWithChats', onOff('Share what you do in the app with chats')],
  ['preferences.setSuggestNextMessage', onOff('Suggest a next message')],
  ['preferences.setTheme', setting('Theme', z.object({ theme: z.string() }), ({ theme }) => wordsIn(THEMES, theme))],
  ['problems.setOfferFeedback', onOff('Ask for feedback')],
  ['problems.setSendAutomatically', onOff('Send error reports automatically')],
])

/** Keeps what the person did. It never throws. */
export type RecordAction = (action: ProcedureAction | WindowAction) => void

let record: RecordAction = () => {}
/** The action log hands itself in. Until it does, nothing is kept. */
export const installActionRecorder = (given: RecordAction): void => {
  record = given
}
export const recordAction: RecordAction = (action) => record(action)

export function recordProcedure(procedure: string, input: unknown, output: unknown): void {
  for (const action of ROUTES.get(procedure)?.(input, output) ?? []) recordAction(action)
}

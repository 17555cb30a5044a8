import path from 'node:path'
import { z } from 'zod'
import { MACHINE_PREFERENCES, WORKSPACE_PREFERENCES, type Preferences } from '../../base/preferences.ts'
import { openedActionLog } from '../../diagnostics/activity/action-log.ts'
import type { WindowAction } from '../windows/page/window-action.ts'

/** Something that the person did by calling a procedure, as the Activity screen shows it. */
type ProcedureAction =
  | { kind: 'setting'; name: string; value: string }
  | { kind: 'copy' | 'move'; from: string; names: string[]; to: string }
  | { kind: 'new-folder'; path: string }
  | { kind: 'rename'; from: string; to: string }
  | { kind: 'trash'; paths: string[] }
  | { kind: 'edit'; path: string }

/** Turns a successful call into actions. If its data doesn't fit the schemas, nothing is recorded. */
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

/** Returns how changes to preferences are recorded, by the procedure that makes them. */
const choicesOf = (rows: Preferences): [string, Recorder][] =>
  Object.entries(rows).flatMap(([name, { chosen }]) => {
    if (!chosen) return []
    const { input, procedure = `preferences.set${name[0].toUpperCase()}${name.slice(1)}`, value } = chosen
    return [[procedure, setting(chosen.name, z.object({ [input]: value }), (given) => chosen.words(given[input]))]]
  })

const ofPath = z.object({ path: z.string() })

const PlacedSchema = z.object({ from: z.string(), how: z.enum(['copied', 'moved']) })

/**
 * Records copying or moving into a folder, with one action for each source folder, in the order in which they first appear. What is moved to
 * another disk is copied, if its source stays.
 */
const placing: Recorder = recorder(
  z.object({ folder: z.string() }),
  z.object({ placed: z.array(PlacedSchema) }),
  ({ folder }, { placed }) =>
    Array.from(Map.groupBy(placed, ({ from, how }) => `${how} ${path.dirname(from)}`).values(), (things) => ({
      kind: things[0].how === 'moved' ? 'move' : 'copy',
      from: path.dirname(things[0].from),
      names: things.map((thing) => path.basename(thing.from)),
      to: folder,
    })),
)

/** The procedures whose calls count as actions of the person, by path. */
export const ROUTES: ReadonlyMap<string, Recorder> = new Map([
  ['files.copyInto', placing],
  [
    'files.duplicate',
    recorder(ofPath, ofPath, (input, output) => [
      { kind: 'copy', from: path.dirname(input.path), names: [path.basename(input.path)], to: path.dirname(output.path) },
    ]),
  ],
  ['files.moveInto', placing],
  ['files.newFolder', recorder(z.unknown(), ofPath, (_, output) => [{ kind: 'new-folder', path: output.path }])],
  [
    'files.rename',
    recorder(ofPath, ofPath, (input, output) =>
      input.path === output.path ? [] : [{ kind: 'rename', from: input.path, to: output.path }],
    ),
  ],
  ['files.trash', recorder(ofPath, z.unknown(), (input) => [{ kind: 'trash', paths: [input.path] }])],
  ['files.write', recorder(ofPath, z.object({ ok: z.literal(true) }), (input) => [{ kind: 'edit', path: input.path }])],
  ...[WORKSPACE_PREFERENCES, MACHINE_PREFERENCES].flatMap(choicesOf),
])

/** Records an action of the person. Never throws. */
export function recordAction(action: ProcedureAction | WindowAction): void {
  tellGathered()
  openedActionLog()?.record(action)
}

const ofAnAct = z.object({ act: z.string() })

export function recordProcedure(procedure: string, input: unknown, output: unknown): void {
  const act = ofAnAct.safeParse(input).data?.act
  for (const action of ROUTES.get(procedure)?.(input, output) ?? []) {
    if (act === undefined) recordAction(action)
    else gather(act, action)
  }
}

/** Collects calls that belong to one act of the person, such as deleting several things, and records them as one. */
let gathered: { act: string; action: ProcedureAction; timer: NodeJS.Timeout } | undefined
/** The next call of the same act comes sooner than this, except after a huge file. */
const ACT_PAUSE_MS = 500

function gather(act: string, action: ProcedureAction) {
  if (gathered?.act === act && takesIn(gathered.action, action)) return void gathered.timer.refresh()
  tellGathered()
  gathered = { act, action, timer: setTimeout(tellGathered, ACT_PAUSE_MS) }
}

function tellGathered() {
  if (!gathered) return
  const { action, timer } = gathered
  gathered = undefined
  clearTimeout(timer)
  openedActionLog()?.record(action)
}
// Also record what the person did right before they quit.
process.once('exit', tellGathered)

/** Adds another call's changes to the action if it is of the same kind. Returns whether it did. */
function takesIn(action: ProcedureAction, next: ProcedureAction): boolean {
  if (action.kind === 'trash' && next.kind === 'trash') return action.paths.push(...next.paths) > 0
  const isSameCopy = action.kind === 'copy' && next.kind === 'copy' && action.from === next.from && action.to === next.to
  return isSameCopy && action.names.push(...next.names) > 0
}

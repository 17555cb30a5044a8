import { ROOMS } from '../rooms.ts'

type WithProcedures = Extract<(typeof ROOMS)[number], { procedures: object }>
type Both<Union> = (Union extends unknown ? (each: Union) => void : never) extends (all: infer All) => void ? All : never

/** Everything that a window can ask of the main process, by namespace. Combines the procedures of all rooms. */
export type Router = Both<WithProcedures['procedures']>
export const router = laidTogether(ROOMS.flatMap((room) => ('procedures' in room ? room.procedures : []))) as Router

type Namespace = { readonly [name: string]: unknown }

function laidTogether(parts: readonly Namespace[], at = ''): Namespace {
  const whole: Record<string, unknown> = {}
  for (const [name, value] of parts.flatMap(Object.entries)) {
    const before = whole[name]
    if (before !== undefined && !(isNamespace(before) && isNamespace(value))) throw new Error(`Two rooms have a procedure ${at}${name}`)
    whole[name] = before === undefined ? value : laidTogether([before as Namespace, value as Namespace], `${at}${name}.`)
  }
  return whole
}

/** Only namespaces are plain objects. Procedures have a class of their own. */
function isNamespace(value: unknown): value is Namespace {
  return typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype
}

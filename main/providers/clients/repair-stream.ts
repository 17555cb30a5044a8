import { isRecord } from '@tesselwick/shared/is-record.ts'
import { changeLines } from './change-lines.ts'

/** The state of a response stream: the call id at each index, and how many ids were made up. */
type RepairState = { ids: Map<number, string>; made: number }
const newRepairState = (): RepairState => ({ ids: new Map(), made: 0 })

/** Repairs streamed chat completions line by line: numbers in place of strings, and tool calls without an id. */
export function repairTransform(): TransformStream<Uint8Array, Uint8Array> {
  const state = newRepairState()
  return changeLines((line) => repairLine(line, state))
}

const PREFIX = 'data:'

function repairLine(line: string, state: RepairState): string {
  const payload = line.startsWith(PREFIX) ? line.slice(PREFIX.length).trim() : ''
  if (!payload || payload === '[DONE]') return line
  let event: unknown
  try {
    event = JSON.parse(payload)
  } catch {
    return line
  }
  return repairEvent(event, state) ? `${PREFIX} ${JSON.stringify(event)}` : line
}

/** Repairs the event in place. Returns whether that was necessary. */
function repairEvent(event: unknown, state: RepairState): boolean {
  if (!isRecord(event) || !Array.isArray(event.choices)) return false
  let isChanged = false
  for (const choice of event.choices as unknown[]) {
    const delta: unknown = isRecord(choice) && choice.delta
    if (!isRecord(delta)) continue
    if (typeof delta.content === 'number') {
      delta.content = String(delta.content)
      isChanged = true
    }
    for (const call of Array.isArray(delta.tool_calls) ? (delta.tool_calls as unknown[]) : []) {
      if (isRecord(call) && repairCall(call, state)) isChanged = true
    }
  }
  return isChanged
}

function repairCall(call: Record<string, unknown>, state: RepairState): boolean {
  const index = typeof call.index === 'number' ? call.index : 0
  const isNumbered = typeof call.id === 'number'
  if (isNumbered) call.id = String(call.id)
  if (typeof call.id === 'string' && call.id) {
    if (!state.ids.has(index)) state.ids.set(index, call.id)
    return isNumbered
  }
  if (state.ids.has(index)) return false
  call.id = `call_${index}_${state.made++}`
  state.ids.set(index, call.id as string)
  return true
}

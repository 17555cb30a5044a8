import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { GuestEntry } from '../guest-entry.ts'
import { actOf, type PointerAct } from './act-of.ts'
import { pagePointer } from './page-pointer.ts'

/** The isolated world in which the pointer's script runs, and the script's global name there. */
const WORLD = 'tesselwick-pointer'
const NAME = '__tesselwickAgentPointer'
const PAGE_TIMEOUT_MS = 1000
const WATCH_MS = 2000

type Shown = { queue: PointerAct[]; isSending: boolean; watch?: NodeJS.Timeout }
const pointers = new WeakMap<GuestEntry, Shown>()

/** Shows the person in the page what the agent does there. The agent doesn't wait for this. */
export function showAgentAction(entry: GuestEntry, method: string, params: object, frame: string | undefined): void {
  const act = entry.shown ? actOf(method, params, frame) : undefined
  if (!act) return
  const state = pointers.get(entry) ?? { queue: [], isSending: false }
  pointers.set(entry, state)
  // Skip pending moves, so that the pointer goes straight to where it is now.
  if (act.kind === 'move' || act.kind === 'here') state.queue = state.queue.filter(({ kind }) => kind !== act.kind)
  state.queue.push(act)
  state.watch ??= watchPresence(entry, state)
  void drain(entry, state)
}

/** Hides the pointer during `work`: an agent's screenshot should show only the page. */
export async function withoutPointer<Value>(entry: GuestEntry, work: () => Promise<Value>): Promise<Value> {
  const guest = entry.guestContents
  if (!guest || !pointers.get(entry)?.watch) return work()
  await applyInPage(guest, { kind: 'hide' })
  try {
    return await work()
  } finally {
    void applyInPage(guest, { kind: 'unhide' })
  }
}

/** Shows one action at a time. If a page doesn't answer, its queue is dropped. */
async function drain(entry: GuestEntry, state: Shown): Promise<void> {
  if (state.isSending) return
  state.isSending = true
  for (let act = state.queue.shift(); act; act = state.queue.shift())
    if (entry.guestContents && !entry.closing) await applyInPage(entry.guestContents, act)
  state.isSending = false
}

function watchPresence(entry: GuestEntry, state: Shown): NodeJS.Timeout {
  const end = () => {
    clearInterval(state.watch)
    delete state.watch
  }
  entry.disposers.add(end)
  return setInterval(() => {
    if (stillDriven(entry)) return
    end()
    entry.disposers.delete(end)
    state.queue.push({ kind: 'leave' })
    void drain(entry, state)
  }, WATCH_MS).unref()
}
/** Keeps the pointer visible for as long as the agent thinks. */
const stillDriven = ({ isWorkedIn, shown }: GuestEntry) => shown && isWorkedIn?.() === true

const SOURCE = `(${pagePointer.toString()})()`

/** Creates the page's pointer if needed, unless the action would only hide it. */
function applyInPage(guest: Guest, act: PointerAct): Promise<unknown> {
  const isNew = !['leave', 'hide', 'unhide'].includes(act.kind)
  const pointer = !isNew ? `globalThis.${NAME}?` : `(globalThis.${NAME} ??= ${SOURCE})`
  return runInPage(guest, `${pointer}.apply(${JSON.stringify(act)})`, PAGE_TIMEOUT_MS)
}

async function runInPage(guest: Guest, expression: string, milliseconds: number): Promise<unknown> {
  const run = async () => {
    const world = await guest.command('Page.createIsolatedWorld', { frameId: guest.targetId, worldName: WORLD })
    const { executionContextId: contextId } = world as { executionContextId: number }
    return guest.command('Runtime.evaluate', { expression, contextId, silent: true })
  }
  return withinTimeout(
    run().catch(() => undefined), // The page has navigated away.
    milliseconds,
    () => undefined,
  )
}

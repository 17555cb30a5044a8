import { KEPT_STEPS, NOTHING_TYPED, typeOn, type Typed } from '../../../shared/undo-steps.ts'
import type { UndoWay } from './undo-keys.ts'

// The browser has one history for all fields of a window, and would undo what was typed last, wherever that was. So each field gets its own.

type Field = HTMLInputElement | HTMLTextAreaElement
type Change = { at: number; removed: string; inserted: string }
type FieldHistory = {
  /** The text after the last change. If the field has another one, the app has replaced it, and the history begins anew. */
  value: string
  /** The text before the current step. */
  stepFrom: string
  typed: Typed
  /** The deletions in a row up to now: the text before them, and how many letters they took. */
  deleted: { from: string; letters: number } | undefined
  /** Where the last change ended. */
  end: number
  done: Change[]
  undone: Change[]
}

const TEXT_FIELD =
  'textarea, input:is(:not([type]), [type=text], [type=search], [type=url], [type=tel], [type=email], [type=password], [type=number])'
export const isTextField = (target: unknown): target is Field => target instanceof HTMLElement && target.matches(TEXT_FIELD)

const histories = new WeakMap<Field, FieldHistory>()
let isStepping = false

const begin = (value: string): FieldHistory => ({
  value,
  stepFrom: value,
  typed: NOTHING_TYPED,
  deleted: undefined,
  end: -1,
  done: [],
  undone: [],
})

function historyOf(field: Field): FieldHistory {
  const known = histories.get(field)
  if (known?.value === field.value) return known
  const begun = begin(field.value)
  histories.set(field, begun)
  return begun
}

/** Records what the person types in text fields, until `signal` aborts. */
export function recordFields(signal: AbortSignal): void {
  const listening = { capture: true, passive: true, signal }
  const before = ({ target }: Event) => {
    if (!isStepping && isTextField(target)) historyOf(target)
  }
  addEventListener('beforeinput', before, listening)
  const after = (event: Event) => {
    const { isTrusted, target } = event
    const history = isTrusted && !isStepping && isTextField(target) && histories.get(target)
    if (history) record(history, target.value, event instanceof InputEvent && event.isComposing)
  }
  addEventListener('input', after, listening)
}

function record(history: FieldHistory, value: string, isComposing: boolean): void {
  const { at, inserted, removed } = changeBetween(history.value, value)
  const next = typeOn(history.typed, inserted, performance.now())
  const isElsewhere = at > history.end || at + removed.length < history.end
  // An input method replaces its own letters.
  const isReplaced = inserted !== '' && removed.length > 1 && !isComposing
  const isNewStep = next.isNewStep || isElsewhere || isReplaced
  if (isNewStep) history.stepFrom = history.value
  else history.done.pop()

  const before = isNewStep ? undefined : history.deleted
  const deleted =
    inserted === '' && !isComposing ? { from: before?.from ?? history.value, letters: (before?.letters ?? 0) + removed.length } : undefined
  // One deleted letter mends a slip and stays in its step. More of them are a step of their own, which begins with the first.
  const isOwnStep = deleted !== undefined && deleted.letters > 1 && deleted.from !== history.stepFrom
  if (isOwnStep) {
    history.done.push(changeBetween(history.stepFrom, deleted.from))
    history.stepFrom = deleted.from
  }
  // If the person has deleted what they typed in this step, there is nothing to undo.
  const isStep = value !== history.stepFrom
  if (isStep) history.done.push(changeBetween(history.stepFrom, value))
  if (history.done.length > KEPT_STEPS) history.done.shift()
  const typed = isOwnStep ? { ...NOTHING_TYPED, at: next.typed.at } : next.typed
  Object.assign(history, { deleted, end: isStep ? at + inserted.length : -1, typed, undone: [], value })
}

function changeBetween(before: string, after: string): Change {
  const shorter = Math.min(before.length, after.length)
  let at = 0
  while (at < shorter && before[at] === after[at]) at++
  let same = 0
  while (same < shorter - at && before.at(-1 - same) === after.at(-1 - same)) same++
  return { at, removed: before.slice(at, before.length - same), inserted: after.slice(at, after.length - same) }
}

/** Takes back or repeats one step in a field. Returns whether it has a history. */
export function stepField(field: Field, way: UndoWay): boolean {
  const history = historyOf(field)
  const [from, to] = way === 'undo' ? [history.done, history.undone] : [history.undone, history.done]
  const change = field.readOnly || field.disabled ? undefined : from.pop()
  if (change) {
    to.push(change)
    const [gone, back] = way === 'undo' ? [change.inserted, change.removed] : [change.removed, change.inserted]
    replace(field, { at: change.at, gone, back })
    // The next change begins a step.
    Object.assign(history, { deleted: undefined, end: -1, typed: NOTHING_TYPED, value: field.value })
  }
  return history.done.length + history.undone.length > 0
}

/** Replaces text like typed input, so that the field's owner learns of it and the caret stays in view. */
function replace(field: Field, { at, back, gone }: { at: number; gone: string; back: string }): void {
  let text = back
  if (field.selectionStart === null) {
    // Fields for numbers and addresses of mail only let all of their text be selected.
    text = field.value.slice(0, at) + back + field.value.slice(at + gone.length)
    field.select()
  } else field.setSelectionRange(at, at + gone.length)
  isStepping = true
  try {
    document.execCommand(text ? 'insertText' : 'delete', false, text)
  } finally {
    isStepping = false
  }
}

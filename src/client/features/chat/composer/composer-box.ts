import { isSameItem, mergeItems, type AttachedItem, type ItemsChange } from '../../../common/attachments/attached-item.ts'
import { createParcel, type Parcel } from './attachments/parcel.ts'

/** The content of a composer: its text and its attachments. */
export type ComposerSnapshot = {
  prompt: string
  items: readonly AttachedItem[]
  /** The attachments that were still being read when the snapshot was taken. */
  whenRead?: Promise<readonly AttachedItem[]>
}
export const EMPTY: ComposerSnapshot = { prompt: '', items: [] }

type Shown = { items: readonly AttachedItem[]; hasWords: boolean; isReading: boolean }
type Ties = {
  /** The field that shows the text. */
  editor?: { replace: (text: string) => void; prepend: (text: string) => boolean } | null
  onChange?: (content: ComposerSnapshot) => void
}
/** A message that was sent while its files were still being read. */
type Leaving = { prompt: string; parcel: Parcel }

/** The text and attachments of one composer, including messages that are still being sent. It works without a field on screen. */
export function createComposerBox(first: ComposerSnapshot = EMPTY) {
  const listeners = new Set<() => void>()
  let ties: Ties = {}
  let prompt = first.prompt
  let parcel = newParcel(first)
  let shown = shownNow()
  let leaving: Leaving[] = []
  let lastDeparture = Promise.resolve()
  let handingOver: ComposerSnapshot | undefined

  function newParcel({ items, whenRead }: ComposerSnapshot): Parcel {
    const made = createParcel(items)
    if (whenRead) made.read(whenRead)
    // Stay subscribed even if the composer closes, so that the draft gets files that are still being read.
    made.subscribe(changed)
    return made
  }
  function shownNow(): Shown {
    return { items: parcel.items(), hasWords: prompt.trim() !== '', isReading: parcel.isReading() }
  }
  function changed() {
    const next = shownNow()
    if (next.items !== shown.items || next.hasWords !== shown.hasWords || next.isReading !== shown.isReading) shown = next
    for (const listener of Array.from(listeners)) listener()
    // Messages that are waiting to be sent aren't sent yet, so the draft keeps them too.
    const held = [...leaving, { prompt, parcel }]
    ties.onChange?.({
      prompt: held.flatMap((each) => (each.prompt === '' ? [] : each.prompt)).join('\n'),
      items: held.flatMap((each) => each.parcel.items()),
    })
  }

  const content = (): ComposerSnapshot => {
    const now = parcel
    const items = now.items()
    return now.isReading() ? { prompt, items, whenRead: now.whenRead().then(() => now.items()) } : { prompt, items }
  }
  const show = (next: ComposerSnapshot) => {
    prompt = next.prompt
    parcel = newParcel(next)
    ties.editor?.replace(prompt)
    changed()
  }
  const restore = ({ items, prompt: words, whenRead }: ComposerSnapshot) => {
    parcel.change((now) => [...items.filter((item) => !now.some((each) => isSameItem(each, item))), ...now])
    if (whenRead) parcel.read(whenRead)
    if (words === '' || ties.editor?.prepend(words)) return
    // The composer was closed meanwhile: its draft keeps them.
    prompt = prompt === '' ? words : `${words}\n${prompt}`
    changed()
  }

  return {
    /** Connects the composer's field and its owner. What isn't given stays as it is. */
    tie: (next: Ties) => void (ties = { ...ties, ...next }),
    subscribe: (listener: () => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    /** The same object until something in it changes. */
    shown: () => shown,
    /** The text that a newly rendered field should show. */
    words: () => prompt,
    /** The attachments of the message that is being written. */
    parcel: () => parcel,
    /** Whether a parcel belongs to the message being written, and no earlier message is waiting to be sent. */
    isBeingWritten: (asked: Parcel) => asked === parcel && !leaving.length,
    setWords: (words: string) => {
      prompt = words
      changed()
    },
    mergeItems: (change: ItemsChange) => parcel.change((now) => mergeItems(now, change)),
    show,
    /** Puts back what couldn't be sent, before everything written and attached since. */
    restore,
    /** The current content or, while `deliver` runs, the message being sent. */
    snapshot: () => handingOver ?? content(),
    /** Empties the composer. While `deliver` runs, this only clears the message being sent and keeps what was written since. */
    clear: () => (handingOver ? changed() : show(EMPTY)),

    /** Sends the content: at once, or after its files have been read and earlier messages are out. */
    send: (deliver: (content: ComposerSnapshot) => void) => {
      if (!parcel.isReading() && !leaving.length) return deliver(content())
      const departing: Leaving = { prompt, parcel }
      leaving.push(departing)
      show(EMPTY)
      const depart = async () => {
        const isWhole = await departing.parcel.whenRead()
        leaving = leaving.filter((each) => each !== departing)
        const sent = { prompt: departing.prompt, items: departing.parcel.items() }
        // A file couldn't be read, and without it this isn't the message that the person sent.
        if (!isWhole) return restore(sent)
        handingOver = sent
        try {
          deliver(sent)
        } finally {
          handingOver = undefined
        }
      }
      // A message that fails must not hold up those after it.
      lastDeparture = lastDeparture.then(depart).catch((error: unknown) => reportError(error))
    },
  }
}
export type ComposerBox = ReturnType<typeof createComposerBox>

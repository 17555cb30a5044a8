import { isSameItem, mergeItems, type AttachedItem, type ItemsChange } from './attachments/attached-item.ts'
import { createParcel, type Parcel } from './attachments/parcel.ts'

/** What a composer holds: the prompt's text and what is attached. */
export type ComposerSnapshot = {
  prompt: string
  items: readonly AttachedItem[]
  /** With those that were still being read when it was taken. */
  whenRead?: Promise<readonly AttachedItem[]>
}
export const EMPTY: ComposerSnapshot = { prompt: '', items: [] }

type Shown = { items: readonly AttachedItem[]; hasWords: boolean; isReading: boolean }
type Ties = {
  /** The field that shows the words. */
  editor?: { replace: (text: string) => void; prepend: (text: string) => boolean } | null
  onChange?: (content: ComposerSnapshot) => void
}
/** Words that were sent while files of theirs were being read. */
type Leaving = { prompt: string; parcel: Parcel }

/** What is written and attached in one composer, and what is on its way out of it, also while no field shows it. */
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
    // For as long as something is read into it, also when the composer is gone by then: a draft keeps what comes.
    made.subscribe(changed)
    return made
  }
  function shownNow(): Shown {
    return { items: parcel.items(), hasWords: prompt.trim() !== '', isReading: parcel.isReading() }
  }
  function changed() {
    const next = shownNow()
    if (next.items !== shown.items || next.hasWords !== shown.hasWords || next.isReading !== shown.isReading) {
      shown = next
      for (const listener of Array.from(listeners)) listener()
    }
    // What waits to be sent is not sent: a draft keeps it too.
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
    /** The composer's field and its owner, as they are now; what is not given stays. */
    tie: (next: Ties) => void (ties = { ...ties, ...next }),
    subscribe: (listener: () => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    shown: () => shown,
    /** What a field that begins to show it is to hold. */
    words: () => prompt,
    /** The attachments of the message that is being written. */
    parcel: () => parcel,
    /** Whether a parcel is that message's, and none before it waits to be sent. */
    isBeingWritten: (asked: Parcel) => asked === parcel && !leaving.length,
    setWords: (words: string) => {
      prompt = words
      changed()
    },
    mergeItems: (change: ItemsChange) => parcel.change((now) => mergeItems(now, change)),
    show,
    /** Gives back what could not be sent, before all that was written and attached since. */
    restore,
    /** What it holds; while `deliver` runs, what is being sent. */
    snapshot: () => handingOver ?? content(),
    /** Empties it; while `deliver` runs, of what is being sent, so that words written since stay. */
    clear: () => (handingOver ? changed() : show(EMPTY)),

    /** Hands over what it holds: at once, or when its files have been read and the sends before it are out. */
    send: (deliver: (content: ComposerSnapshot) => void) => {
      if (!parcel.isReading() && !leaving.length) return deliver(content())
      const departing: Leaving = { prompt, parcel }
      leaving.push(departing)
      show(EMPTY)
      const depart = async () => {
        const isWhole = await departing.parcel.whenRead()
        leaving = leaving.filter((each) => each !== departing)
        const sent = { prompt: departing.prompt, items: departing.parcel.items() }
        // A message without a file that belongs to it is not the one that was sent.
        if (!isWhole) return restore(sent)
        handingOver = sent
        try {
          deliver(sent)
        } finally {
          handingOver = undefined
        }
      }
      // One that fails to be handed over must not hold up those behind it.
      lastDeparture = lastDeparture.then(depart).catch((error: unknown) => reportError(error))
    },
  }
}
export type ComposerBox = ReturnType<typeof createComposerBox>

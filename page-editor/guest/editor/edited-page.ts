import type { ChangeSet } from '@codemirror/state'
import { z } from 'zod'
import type { EditorAsk, EditorMessage, PageEditorBoot } from '../../../src/shared/page-editor/messages.ts'
import { tagsOf, type OrderStep } from '../../../src/shared/page-editor/order.ts'
import { indexPageSource } from '../../../src/shared/page-editor/page-source.ts'
import { createPageText } from '../../../src/shared/page-editor/page-text.ts'
import { applyTextEdits, type TextEdit } from '../../../src/shared/text-edits.ts'
import { createSaving } from './saving.ts'
import { createPageScreen } from './screen.ts'

/** What an editor hands to the one that the page is loaded with next. */
const StateSchema = z.object({
  page: z.unknown(),
  scroll: z.object({ x: z.number(), y: z.number() }),
  /** Where the caret was, in the source. */
  caret: z.number().optional(),
})

/** What others change in the page's order waits until the person pauses. */
const PAUSE_MS = 1000

type EditedPageServices = {
  boot: PageEditorBoot
  ask: (question: EditorAsk) => Promise<unknown>
  caretPlace: () => number | undefined
  /** Another text was on disk. */
  takeIn: (disk: { content: string; version: string }) => void
}
export type EditedPage = ReturnType<typeof createEditedPage>

/** The source of a page beside what is on screen. Where the one can't follow the other in place, the page is loaded anew. */
export function createEditedPage({ ask, boot, caretPlace, takeIn }: EditedPageServices) {
  const before = StateSchema.safeParse(boot.state).data
  const text = createPageText({ text: boot.src, disk: { text: boot.src, version: boot.version }, kept: before?.page })
  const screen = createPageScreen(document, boot.src)
  const state = () => ({ page: text.kept(), scroll: { x: scrollX, y: scrollY }, caret: caretPlace() })
  const saving = createSaving({ ask, page: text, state, takeIn })
  let waiting: ReturnType<typeof setTimeout> | undefined
  let inputAt = 0
  let isStale = false
  let isLeaving = false

  function reload(caret = caretPlace()) {
    isStale = true
    if (isLeaving) return
    isLeaving = true
    clearTimeout(waiting)
    const next = { text: text.text(), state: { ...state(), caret } }
    // The window hears no answer of a page that makes way: what is being answered goes first.
    setTimeout(() => void ask({ ask: 'reload', ...next }).catch(() => (isLeaving = false)))
  }
  /** Others changed the page's order, around what the person types in. */
  function reloadSoon(): void {
    isStale = true
    clearTimeout(waiting)
    const wait = inputAt + PAUSE_MS - Date.now()
    if (wait <= 0) reload()
    else waiting = setTimeout(reloadSoon, wait)
  }
  /** Has the page show its text as it is now. Answers the elements that changed, or nothing where it is loaded anew. */
  function show(changes: ChangeSet, caret?: number): Element[] | undefined {
    const shown = isStale ? undefined : screen.show(text.text(), changes)
    if (!shown) reload(caret)
    return shown
  }

  return {
    before,
    text,
    screen,
    saving,
    source: () => ({ text: text.text(), index: screen.index() }),
    /** The source has parts that only a new load can show. Words that are open may be typed in until then. */
    isStale: () => isStale,
    /** The page is about to go: nothing that is changed now would be in the next one. */
    isLeaving: () => isLeaving,
    noteInput: () => void (inputAt = Date.now()),
    show,
    reload,
    reloadSoon,

    type(edits: TextEdit[]): void {
      text.edit(edits)
      saving.schedule()
    },
    /** Changes attributes, or takes emptied elements away: all else stays where it is. */
    change(edits: TextEdit[], added = 0): ChangeSet | undefined {
      if (!edits.length || isStale) return undefined
      const changes = text.edit(edits, { kind: 'order', added })
      saving.schedule()
      show(changes)
      return changes
    },
    /** Answers whether the page came out as expected, and was changed. `caret` is where to type next. */
    takeStep(step: OrderStep | undefined, caret?: number): boolean {
      if (!step || isStale) return false
      const edits = step.edits.toSorted((one, other) => one.from - other.from)
      const next = applyTextEdits(text.text(), edits)
      if (String(tagsOf(indexPageSource(next))) !== String(step.tags)) return false
      const { entries } = screen.index()
      const isDriven = edits.some(({ from }) => {
        const around = screen.elementOf(entries.findLast(({ loc }) => loc.startOffset < from && loc.endOffset >= from))
        return around && !/^(?:HTML|BODY)$/.test(around.tagName) && screen.isDriven(around)
      })
      const changes = text.edit(edits, { kind: 'order', added: step.tags.length - entries.length })
      saving.schedule()
      // The page's scripts are to meet the new markup as they met the old.
      if (isDriven) reload(caret)
      else show(changes, caret)
      return true
    },
    stepBack(way: 'undo' | 'redo'): ChangeSet | undefined {
      const changes = isLeaving ? undefined : text[way]()
      if (changes) saving.schedule()
      return changes
    },

    /** What is lost unless somebody keeps it. */
    unsaved: (): EditorMessage | undefined =>
      text.isSaved() ? undefined : { type: 'keep', text: text.text(), baseVersion: text.disk().version, state: state() },
    /** Saves all there is, and changes nothing any more. */
    async finish(): Promise<void> {
      const wasLeaving = isLeaving
      isLeaving = true
      try {
        await saving.flush()
      } catch (error) {
        isLeaving = wasLeaving
        throw error
      }
    },
  }
}

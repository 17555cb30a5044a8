import { CrepeBuilder } from '@milkdown/crepe/builder'
import { editorStateOptionsCtx, editorViewCtx } from '@milkdown/kit/core'
import { listener } from '@milkdown/kit/plugin/listener'
import { trailing } from '@milkdown/kit/plugin/trailing'
import { insertHrInputRule, syncHeadingIdPlugin, syncListOrderPlugin } from '@milkdown/kit/preset/commonmark'
import { keymap } from '@milkdown/kit/prose/keymap'
import { Plugin } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import type { Node } from '@milkdown/kit/prose/model'
import { nameOf } from '../../../../shared/host-path.ts'
import { flushOnLeave } from '../../../lib/live-files/flush-on-leave.ts'
import { hearOwnWrites } from '../../../lib/live-files/own-writes.ts'
import type { OnSaveStatus } from '../../../lib/live-files/save-queue.ts'
import { textFiles, type ReadText } from '../../../lib/live-files/text-files.ts'
import { createEditKeeper } from '../../../lib/live-files/unsaved-edits.ts'
import type { OpenTarget } from '../../links/open-gestures.ts'
import type { EditorHost, EditorSession } from '../editor-part.ts'
import { EDITOR_PARTS } from '../editor-parts.ts'
import { createDocSync, type DocSync } from '../sync/doc-sync.ts'
import type { DiskState } from '../sync/disk-state.ts'
import type { DocRange } from '../sync/merge.ts'
import { flushTyping, syncEditorOf } from '../sync/sync-editor.ts'
import { askMarkHostOf, askMarks } from './ask-marks.ts'
import { wordsBetween } from './doc-text.ts'
import { agentFlashes, tagFlashes } from './flashes.ts'
import { createLiveMarkdown, type LiveMarkdown, type TakenIn } from './live-markdown.ts'

/** What another writer's change came to. */
export interface ExternalChange extends Pick<TakenIn, 'keptYours' | 'result'> {
  /** The first changed block on the page; the editor's root when only the front matter changed. */
  element: HTMLElement | undefined
}

/** What the person asks about. */
export interface AskRequest {
  from: number
  to: number
  quote: string
  /** The selection's box on screen, wherever it is by now. */
  rect: () => DOMRect
  /** Nothing for what was typed and not saved. */
  lines: { first: number; last: number } | undefined
  /** What the selection begins in, such as "Heading". */
  block: string | undefined
}

interface EditorSessionOptions {
  hostPath: string
  initial: ReadText
  root: HTMLElement
  /** Without it, a selection cannot be asked about. */
  onAsk?: (asked: AskRequest) => void
  onExternalChange: (change: ExternalChange) => void
  onFrontMatter: (frontMatter: string) => void
  onOpenLink: (target: OpenTarget, inNewTab: boolean) => void
  onStatus: OnSaveStatus
  onUnsaveable: () => void
  renderFence: EditorHost['renderFence']
  resolveSrc: EditorHost['resolveSrc']
}

/** How long the editor takes to end the writing of one character. */
const COMPOSED_AFTER_MS = 60

/** Opens a Markdown file as a document that is written in, saved as it is typed, and follows what others write. */
export async function createEditorSession(options: EditorSessionOptions): Promise<{ host: EditorHost; session: EditorSession }> {
  const { hostPath, initial, onAsk, onExternalChange, onOpenLink, renderFence, resolveSrc, root } = options
  const crepe = new CrepeBuilder({ root })
  // These write the document out whole, change it unasked, or look through all of it for every letter. The last lets what is typed
  // after a line across the page take its place.
  await crepe.editor.remove([syncHeadingIdPlugin, syncListOrderPlugin, trailing, listener, insertHrInputRule].flat())
  const host: EditorHost = {
    hostPath,
    folder: hostPath.slice(0, Math.max(hostPath.lastIndexOf('/'), hostPath.lastIndexOf('\\')) + 1),
    root,
    ask: onAsk && ask,
    openLink: onOpenLink,
    renderFence,
    resolveSrc,
  }
  let live: LiveMarkdown | undefined
  const askKey = $prose(() => keymap({ 'Mod-Shift-a': (state) => !!onAsk && !state.selection.empty && (ask(), true) }))
  const named = $prose(() => new Plugin({ props: { attributes: { 'aria-label': nameOf(hostPath), 'aria-multiline': 'true' } } }))
  const changes = $prose(
    () =>
      new Plugin({
        view: () => ({
          update(view, before) {
            if (view.state.doc !== before.doc) live?.edited()
          },
        }),
      }),
  )
  for (const part of EDITOR_PARTS) part.add?.(crepe, host)
  crepe.editor.use([agentFlashes, askKey, askMarks, changes, named])

  let begun: { disk: DiskState; sync: DocSync } | undefined
  crepe.editor.config((ctx) => {
    ctx.set(editorStateOptionsCtx, (state) => {
      const sync = createDocSync(syncEditorOf(ctx))
      begun = { disk: sync.loadDisk(initial.content, initial.version), sync }
      return { ...state, doc: sync.documentOf(begun.disk) }
    })
  })
  await crepe.create()
  const { ctx } = crepe.editor
  const view = ctx.get(editorViewCtx)
  if (!begun) throw new Error('The editor began without its file')
  const { disk, sync } = begun

  live = createLiveMarkdown({
    disk,
    files: textFiles,
    hostPath,
    keeper: createEditKeeper(hostPath),
    onExternalChange: ({ flashes, hasNewFrontMatter, keptYours, result }) =>
      onExternalChange({
        element: blockAt(view, flashes.toSorted((one, other) => one.from - other.from)[0]) ?? (hasNewFrontMatter ? root : undefined),
        keptYours,
        result,
      }),
    onFrontMatter: options.onFrontMatter,
    onStatus: options.onStatus,
    onUnsaveable: options.onUnsaveable,
    screen: {
      doc: () => view.state.doc,
      flushTyping: () => flushTyping(view),
      isComposing: () => view.composing && view.dom.isConnected,
      async composed() {
        while (view.composing && view.dom.isConnected) await new Promise((resolve) => setTimeout(resolve, COMPOSED_AFTER_MS))
      },
      tag: tagFlashes,
    },
    sync,
  })
  hearOwnWrites()
  const stopLeaving = flushOnLeave(live.flush, root)
  const ends = EDITOR_PARTS.flatMap((part) => part.begin?.({ ctx, view }, host) ?? [])

  function ask() {
    flushTyping(view)
    const { doc, selection } = view.state
    const { $from, empty, from, to } = selection
    if (empty || !live) return
    const quote = wordsBetween(doc, from, to)
    const block = $from.depth ? $from.node(1) : doc.nodeAt(from)
    onAsk?.({
      from,
      to,
      quote,
      block: block ? blockName(block) : undefined,
      lines: sync.sourceLines(doc, live.disk(), from, to, quote),
      rect: () => boxOf(view, from, to),
    })
  }

  const { destroy, disk: _disk, edited: _edited, ...file } = live
  return {
    host,
    session: {
      ...askMarkHostOf(view),
      ...file,
      ctx,
      view,
      async destroy() {
        stopLeaving()
        await destroy()
        for (const end of ends.toReversed()) end()
        await crepe.destroy()
      },
    },
  }
}

/** The top-level block that a changed range begins in, or that begins there. */
function blockAt(view: EditorView, range: DocRange | undefined): HTMLElement | undefined {
  if (!range) return undefined
  const { doc } = view.state
  const place = doc.resolve(Math.min(range.from, doc.content.size))
  const before = place.depth ? place.before(1) : place.nodeAfter ? place.pos : place.pos - (place.nodeBefore?.nodeSize ?? 0)
  const element = view.nodeDOM(before)
  return element instanceof HTMLElement ? element : undefined
}

function boxOf(view: EditorView, from: number, to: number): DOMRect {
  const { size } = view.state.doc.content
  const [start, end] = [view.coordsAtPos(Math.min(from, size)), view.coordsAtPos(Math.min(to, size))]
  const left = Math.min(start.left, end.left)
  return new DOMRect(left, start.top, Math.max(start.right, end.right) - left, end.bottom - start.top)
}

const NAMES: Partial<Record<string, string>> = {
  blockquote: 'Quote',
  bullet_list: 'List',
  code_block: 'Code',
  heading: 'Heading',
  hr: 'Line',
  html: 'HTML',
  ordered_list: 'List',
  paragraph: 'Paragraph',
  table: 'Table',
}

/** What a person calls a block of the document. */
const blockName = ({ type }: Node): string | undefined => NAMES[type.name]

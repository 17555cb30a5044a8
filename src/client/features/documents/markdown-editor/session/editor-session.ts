import { CrepeBuilder } from '@milkdown/crepe/builder'
import { editorStateOptionsCtx, editorViewCtx, inputRulesCtx, schemaCtx } from '@milkdown/kit/core'
import { historyProviderPlugin } from '@milkdown/kit/plugin/history'
import { listener } from '@milkdown/kit/plugin/listener'
import { trailing } from '@milkdown/kit/plugin/trailing'
import {
  inputRules as blockRules,
  markInputRules as markRules,
  syncHeadingIdPlugin,
  syncListOrderPlugin,
} from '@milkdown/kit/preset/commonmark'
import { inputRules as gfmBlockRules, markInputRules as gfmMarkRules } from '@milkdown/kit/preset/gfm'
import { keymap } from '@milkdown/kit/prose/keymap'
import { Plugin } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { Node } from '@milkdown/kit/prose/model'
import { keepsLineBreaks } from '@tesselwick/shared/line-breaks.ts'
import { flushOnLeave } from '../../../../common/files/live/flush-on-leave.ts'
import { createLeftBehind } from '../../../../common/files/live/left-behind.ts'
import { followOwnWrites } from '../../../../common/files/live/own-writes.ts'
import type { OnSaveStatus } from '../../../../common/files/live/save-queue.ts'
import { textFiles, type ReadText } from '../../../../common/files/live/text-files.ts'
import { createEditKeeper } from '../../../../common/files/live/unsaved-edits.ts'
import type { OpenTarget } from '../../../../kit/tools/open-gestures.ts'
import { leaveProseHistory, proseHistory, type LeftProseHistory } from '../../../../kit/undo/prose-history.ts'
import type { EditorHost, EditorSession } from '../editor-part.ts'
import { EDITOR_PARTS } from '../editor-parts.ts'
import { changeFrontMatter, frontMatterSteps } from '../insertions/front-matter-steps.ts'
import { createDocSync, type DocSync } from '../sync/doc-sync.ts'
import type { DiskState } from '../sync/disk-state.ts'
import type { DocRange } from '../sync/merge.ts'
import { flushTyping, syncEditorOf } from '../sync/sync-editor.ts'
import { commentMarkHostOf, askMarks } from './comment-marks.ts'
import { textBetweenPositions } from './doc-text.ts'
import { followDrafts, withDrafts } from './drafts.ts'
import { agentFlashes, tagFlashes } from './flashes.ts'
import { createLiveMarkdown, type LiveMarkdown, type TakenIn } from './live-markdown.ts'
import { typedFormatting } from './typed-formatting.ts'

export interface ExternalChange extends Pick<TakenIn, 'keptYours' | 'leftOut' | 'refused' | 'result'> {
  /** The first changed block on the page; the editor's root when only the front matter changed. */
  element: HTMLElement | undefined
}

/** A selection that the person asks about. */
export interface AskRequest {
  from: number
  to: number
  quote: string
  /** Returns the selection's current bounds on screen. */
  rect: () => DOMRect
  /** Undefined for text that hasn't been saved. */
  lines: { first: number; last: number } | undefined
  /** The kind of block in which the selection starts, such as "Heading". */
  block: string | undefined
}

interface EditorSessionOptions {
  hostPath: string
  initial: ReadText
  root: HTMLElement
  /** Without it, the person can't ask about a selection. */
  onAsk?: (asked: AskRequest) => void
  onExternalChange: (change: ExternalChange) => void
  onFrontMatter: (frontMatter: string) => void
  onOpenLink: (target: OpenTarget, inNewTab: boolean) => void
  onStatus: OnSaveStatus
  /** Called once if something could only be saved without its formatting. */
  onUnformatted: (cause: unknown) => void
  onUnsaveable: () => void
  renderFence: EditorHost['renderFence']
  /** The address from which a picture is loaded that the document names by this one. `folder` is the document's. */
  resolveSrc: (address: string, folder: string) => string
}

/** How long the editor takes to finish composing a character. */
const COMPOSED_AFTER_MS = 60

/** The documents that the person has changed in this window, as JSON, with the file's text at that time and what undo needs. */
const changedDocuments = createLeftBehind<{ doc: string; history: LeftProseHistory; text: string }>()

/** Opens a Markdown file as an editable document. It saves while the person types, and follows what others write. */
export async function createEditorSession(options: EditorSessionOptions): Promise<{ host: EditorHost; session: EditorSession }> {
  const { hostPath, initial, onAsk, onExternalChange, onOpenLink, renderFence, resolveSrc, root } = options
  const crepe = new CrepeBuilder({ root })
  // These plugins rewrite the whole document, change it unasked, or search all of it for every letter.
  await crepe.editor.remove([syncHeadingIdPlugin, syncListOrderPlugin, trailing, listener].flat())
  // They take dates, prices and blanks for formatting. The editor's parts have their own rules for typed text.
  await crepe.editor.remove([blockRules, markRules, gfmBlockRules, gfmMarkRules].flat())
  await crepe.editor.remove(historyProviderPlugin)
  let live: LiveMarkdown | undefined
  const host: EditorHost = {
    get folder() {
      const now = live?.path() ?? hostPath
      return now.slice(0, Math.max(now.lastIndexOf('/'), now.lastIndexOf('\\')) + 1)
    },
    keepsLineBreaks: keepsLineBreaks(initial.content),
    root,
    ask: onAsk && ask,
    openLink: onOpenLink,
    renderFence,
    resolveSrc: (address) => resolveSrc(address, host.folder),
  }
  const askKey = $prose(() => keymap({ 'Mod-Shift-a': (state) => !!onAsk && !state.selection.empty && (ask(), true) }))
  const named = $prose(() => new Plugin({ props: { attributes: { 'aria-multiline': 'true' } } }))
  const movedByKey = $prose(() => new Plugin({ props: { handleDOMEvents: { keydown: trustCaret } } }))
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
  const properties = frontMatterSteps({
    now: () => live?.frontMatter() ?? '',
    set(frontMatter, { isShown }) {
      live?.setFrontMatter(frontMatter)
      if (!isShown) options.onFrontMatter(frontMatter)
    },
  })
  const changed = changedDocuments.take(hostPath)
  const history = $prose((ctx) => proseHistory(changed && { history: changed.history, schema: ctx.get(schemaCtx) }))
  crepe.editor.use([history, agentFlashes, askKey, askMarks, changes, movedByKey, named, properties])

  let begun: { disk: DiskState; sync: DocSync } | undefined
  crepe.editor.config((ctx) => {
    ctx.set(editorStateOptionsCtx, (state) => {
      const sync = createDocSync(syncEditorOf(ctx), options.onUnformatted)
      begun = { disk: sync.loadDisk(changed?.text ?? initial.content, initial.version), sync }
      const doc = sync.documentOf(begun.disk)
      // The library's own runner of these rules would take the typed letters away for good.
      const plugins = state.plugins?.map((plugin) => (plugin.spec['isInputRules'] ? typedFormatting(ctx.get(inputRulesCtx)) : plugin))
      return { ...state, plugins, doc: changed ? Node.fromJSON(ctx.get(schemaCtx), JSON.parse(changed.doc)) : doc }
    })
  })
  await crepe.create()
  const { ctx } = crepe.editor
  const view = ctx.get(editorViewCtx)
  if (!begun) throw new Error('The editor began without its file')
  const { sync } = begun
  // The document goes on as it was left. What others have changed since then isn't the person's to undo.
  const disk = changed ? sync.resume(begun.disk, initial.content, initial.version) : begun.disk

  live = createLiveMarkdown({
    disk,
    files: textFiles,
    hostPath,
    keeper: createEditKeeper(hostPath),
    onExternalChange: ({ flashes, hasNewFrontMatter, ...change }) =>
      onExternalChange({
        element: blockAt(view, flashes.toSorted((one, other) => one.from - other.from)[0]) ?? (hasNewFrontMatter ? root : undefined),
        ...change,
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
      withDrafts: (now) => withDrafts(view, now),
    },
    sync,
  })
  followDrafts(view, live.keep)
  followOwnWrites()
  const stopLeaving = flushOnLeave(live.flush, root)
  const ends = EDITOR_PARTS.flatMap((part) => part.begin?.({ ctx, view }, host) ?? [])

  function linesInFile(from: number, to: number) {
    const { doc } = view.state
    const disk = live?.disk()
    const lines = disk && sync.sourceLines(doc, disk, from, to, textBetweenPositions(doc, from, to))
    return lines && { file: disk.text, lines }
  }

  function ask() {
    flushTyping(view)
    const { doc, selection } = view.state
    const { $from, empty, from, to } = selection
    if (empty || !live) return
    const quote = textBetweenPositions(doc, from, to)
    const block = $from.depth ? $from.node(1) : doc.nodeAt(from)
    onAsk?.({
      from,
      to,
      quote,
      block: block ? blockName(block) : undefined,
      lines: linesInFile(from, to)?.lines,
      rect: () => boxOf(view, from, to),
    })
  }

  const { destroy, disk: diskNow, edited: _edited, frontMatter, keep: _keep, setFrontMatter: _set, ...file } = live
  return {
    host,
    session: {
      ...commentMarkHostOf(view),
      linesInFile,
      ...file,
      ctx,
      view,
      setFrontMatter: (to, group) => changeFrontMatter(view, { from: frontMatter(), to, group }),
      async destroy() {
        stopLeaving()
        // They may still change the document.
        for (const end of ends.toReversed()) end()
        await destroy()
        const { state } = view
        const left = leaveProseHistory(state)
        if (left) changedDocuments.leave(file.path(), { doc: JSON.stringify(state.doc), history: left, text: diskNow().text })
        await crepe.destroy()
      },
    },
  }
}

/**
 * If the caret reaches the start of the document right after the editor got the focus, ProseMirror takes that for a browser's mistake, and puts
 * the caret back. After a key, the person moved it there, and what they press next must start from it.
 */
function trustCaret(view: EditorView): boolean {
  ;(view as unknown as { input: { lastFocus: number } }).input.lastFocus = 0
  return false
}

/** The element of the top-level block in which a changed range starts. */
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

const blockName = ({ type }: Node): string | undefined => NAMES[type.name]

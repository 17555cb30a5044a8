import { closeBrackets, closeBracketsKeymap } from '@codemirror/autocomplete'
import { defaultKeymap, indentWithTab } from '@codemirror/commands'
import { bracketMatching, syntaxHighlighting } from '@codemirror/language'
import { Prec } from '@codemirror/state'
import { EditorView as CodeView, keymap } from '@codemirror/view'
import { codeBlockComponent, codeBlockConfig } from '@milkdown/kit/component/code-block'
import { editorViewCtx } from '@milkdown/kit/core'
import type { Ctx } from '@milkdown/kit/ctx'
import { keymap as wordKeys } from '@milkdown/kit/prose/keymap'
import { Plugin, TextSelection, type Command } from '@milkdown/kit/prose/state'
import { $prose } from '@milkdown/kit/utils'
import { createElement as draw, Fragment, useLayoutEffect } from 'react'
import { isMacOS } from '../../../../../shared/os-conventions.ts'
import { syntaxClassHighlighter } from '../../../../../shared/syntax-highlight.ts'
import { useIsActiveTab } from '../../../../kit/hooks/active-tab.ts'
import { addLine, isEndOfText } from '../blocks/line-below.ts'
import type { EditorPart } from '../editor-part.ts'
import { codeBlockAt } from './code-block-at.ts'
import { codeBlockWithInfo, isFormula, typedFence } from './code-block-schema.ts'
import { Fences } from './fences.tsx'
import { formulas } from './formulas.ts'
import { htmlBlockMarks, htmlWordMarks } from './html-marks.ts'
import { copiedHtmlSource, htmlView } from './html-view.ts'
import { LanguageList } from './language-list.tsx'
import { editorLanguages } from './languages.ts'
import { endSourcePopover, showSourcePopover } from './source-popover.ts'
import './code-and-html.css'
import { typeset } from './typeset.ts'
import { writeBesideHtml } from './write-beside-html.ts'

/** Syntax colours, cards for fences, formulas, and HTML in a file. */
export const codeAndHtml: EditorPart = {
  add({ editor }, host) {
    editor
      .config((ctx) =>
        ctx.update(codeBlockConfig.key, (before) => ({
          ...before,
          copyIcon: '',
          expandIcon: '',
          extensions: [leavesAtEnd(ctx), leavesForEdges(ctx), CODE],
          languages: editorLanguages,
          previewLoading: '',
          previewOnlyByDefault: false,
          renderPreview: renderPreview((language, content) => host.renderFence(language, content)),
        })),
      )
      .use(codeBlockComponent)
      .use(
        [
          codeBlockWithInfo,
          edgeKeys,
          writeBesideHtml,
          keptKeyboard,
          typedFence,
          formulas,
          copiedHtmlSource,
          htmlView((address) => host.resolveSrc(address)),
          htmlWordMarks,
          htmlBlockMarks,
        ].flat(),
      )
  },
  begin({ view }, { root }) {
    root.addEventListener('click', editFormula)
    return () => {
      root.removeEventListener('click', editFormula)
      endSourcePopover(view)
    }
  },
  Beside(props) {
    const isActive = useIsActiveTab()
    const { view } = props.session
    // The popover would lie over the next tab. If the document is being closed, it can still save the text.
    useLayoutEffect(() => (isActive ? showSourcePopover(view) : undefined), [isActive, view])
    return draw(Fragment, null, draw(Fences, props), draw(LanguageList, props))
  },
}

const CODE = [
  CodeView.contentAttributes.of({ 'aria-label': 'Code' }),
  keymap.of([...closeBracketsKeymap, ...defaultKeymap, indentWithTab]),
  closeBrackets(),
  bracketMatching(),
  syntaxHighlighting(syntaxClassHighlighter),
  // When another program changes a code block, the page must not scroll to it.
  CodeView.scrollHandler.of((code) => !code.hasFocus),
]

/** Below a code block at the end of the text there is no line, so the arrow key adds one. */
const leavesAtEnd = (ctx: Ctx) => {
  const run = ({ dom, state }: CodeView): boolean => {
    const { empty, head } = state.selection.main
    const view = ctx.get(editorViewCtx)
    const block = codeBlockAt(view, dom)
    const end = block && block.pos + block.node.nodeSize
    if (!empty || end === undefined || !isEndOfText(view, end) || state.doc.lineAt(head).to < state.doc.length) return false
    addLine(view, end)
    return true
  }
  return Prec.highest(keymap.of([{ key: 'ArrowDown', run }]))
}

/** If the code block in which the person types goes, as by undo, the keyboard stays in the text. */
const keptKeyboard = $prose(
  () =>
    new Plugin({
      view({ dom }) {
        let holder: Element | undefined
        const take = ({ target }: FocusEvent) => (holder = target instanceof Element ? target : undefined)
        // The browser also takes the focus from an element that is being removed, just before it goes.
        const leave = () => queueMicrotask(() => holder?.isConnected && !dom.contains(document.activeElement) && (holder = undefined))
        dom.addEventListener('focusin', take)
        dom.addEventListener('focusout', leave)
        return {
          update(view) {
            if (!holder || holder.isConnected || document.activeElement !== document.body) return
            holder = undefined
            view.focus()
          },
          destroy() {
            dom.removeEventListener('focusin', take)
            dom.removeEventListener('focusout', leave)
          },
        }
      },
    }),
)

type Edge = 'end' | 'start'
/** The shortcuts for the ends of a document. */
const shortcutsToEdges = (): [key: string, edge: Edge][] =>
  Object.entries({ 'Mod-End': 'end', 'Mod-Home': 'start', ...(isMacOS() && { 'Meta-ArrowDown': 'end', 'Meta-ArrowUp': 'start' }) })

/** Moves to the start or end of the document. The browser's own keys stop before code, and before blocks that aren't laid out yet. */
const toEdge =
  (edge: Edge, isSelecting = false): Command =>
  ({ doc, selection, tr }, dispatch) => {
    const there = edge === 'end' ? TextSelection.atEnd(doc) : TextSelection.atStart(doc)
    const next = isSelecting ? TextSelection.between(selection.$anchor, there.$head) : there
    dispatch?.(tr.setSelection(next).scrollIntoView())
    return true
  }
const edgeKeys = $prose(() =>
  wordKeys(
    Object.fromEntries(
      shortcutsToEdges().flatMap(([key, edge]) => [
        [key, toEdge(edge)],
        [`Shift-${key}`, toEdge(edge, true)],
      ]),
    ),
  ),
)

/** The same keys also leave a code block in the middle of the document. */
const leavesForEdges = (ctx: Ctx) => {
  const leave = (edge: Edge) => (code: CodeView) => {
    const view = ctx.get(editorViewCtx)
    const block = codeBlockAt(view, code.dom)
    const isAtEdge = block && (edge === 'start' ? block.pos === 0 : block.pos + block.node.nodeSize === view.state.doc.content.size)
    if (!block || isAtEdge) return false
    toEdge(edge)(view.state, view.dispatch)
    view.focus()
    return true
  }
  return Prec.highest(keymap.of(shortcutsToEdges().map(([key, edge]) => ({ key, run: leave(edge) }))))
}

/** Shows the source of a formula when it is clicked. Cards have a button for that. */
function editFormula({ target }: Event): void {
  if (!(target instanceof Element) || target.closest('.md-fence')) return
  const block = target.closest('.preview')?.closest('.milkdown-code-block')
  block?.querySelector<HTMLElement>('.cm-content')?.focus()
}

type Preview = string | HTMLElement
type RenderFence = (language: string, content: string) => Preview | undefined

/**
 * What replaces the code of a block. Null for a block that stays code. Undefined while the renderer is still loading, which then calls
 * `apply`.
 */
const renderPreview =
  (renderFence: RenderFence) =>
  (language: string, content: string, apply: (preview: Preview) => void): Preview | null | undefined => {
    const name = language.toLowerCase()
    if (!content.trim()) return null
    const fence = renderFence(name, content)
    if (fence) return fence
    if (name !== 'math' && !isFormula(name)) return null
    let preview: string | undefined
    typeset(content, true, (markup) => {
      preview = markup
      apply(markup)
    })
    return preview
  }

/*
 * Joins a CodeMirror view to the live text of a file. What the person types reaches the live text
 * through the update listener, and what others write comes back through `screen.takeIn`, marked as
 * external so that it isn't reported again as an edit. Undo steps outlive a session: `destroy`
 * leaves them with the document under the file's path, and the next editable session for that path
 * starts from them. The view is created before the live text, so anything dispatched in between
 * must carry the external mark.
 */
import { defaultKeymap, indentLess, indentMore } from '@codemirror/commands'
import { bracketMatching, indentOnInput, indentUnit, syntaxHighlighting } from '@codemirror/language'
import { closeSearchPanel, highlightSelectionMatches, openSearchPanel, search, searchPanelOpen } from '@codemirror/search'
import { Annotation, Compartment, EditorState, Text, Transaction, type Extension } from '@codemirror/state'
import {
  drawSelection,
  dropCursor,
  EditorView,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
  rectangularSelection,
  type Command,
} from '@codemirror/view'
import { syntaxClassHighlighter, syntaxLanguage } from '../../../../shared/syntax-highlight.ts'
import { getLanguageFromFilePath } from '../../../../shared/syntax-highlight-names.ts'
import { FILE_SCROLLER_ATTRIBUTE } from '../../../common/files/open/scroll-open-file.ts'
import { holdLine } from '../../../common/tabs/places/held-line.ts'
import { createLeftBehind } from '../../../common/files/live/left-behind.ts'
import { followOwnWrites } from '../../../common/files/live/own-writes.ts'
import { createEditKeeper, type UnsavedEdits } from '../../../common/files/live/unsaved-edits.ts'
import type { OnSaveStatus } from '../../../common/files/live/save-queue.ts'
import { textFiles } from '../../../common/files/live/text-files.ts'
import { codeHistory, leaveCodeHistory, type LeftCodeHistory } from '../../../kit/undo/code-history.ts'
import type { CommentReference } from '../../../common/comments/comment-reference.ts'
import type { CommentMarkHost } from '../viewers/comments/step-comment-marks.ts'
import { createCommentMarks } from './comment-marks.ts'
import type { Lines } from '../../../common/comments/comment-lines.ts'
import { askTooltip, boxOf, selectedLines } from './comment-tooltip.ts'
import { detectIndent } from './detect-indent.ts'
import { ostrelEditorTheme, proseTheme } from './editor-theme.ts'
import { readCodeFind, scrollToMatch, type CodeFind } from './find/code-find.ts'
import { changedRanges, clearLitLines, FLASH_MS, flashLines, litLines } from './lit-lines.ts'
import { createLiveText, type ExternalChange, type LiveText, type ReadText } from './live-text.ts'
import { hasLineOver } from './read-only-reason.ts'
import { changesBetween } from '../../../../shared/text-merge/line-diff.ts'
import { textForm } from '../../../../shared/text-merge/text-form.ts'

/** Plain text is styled for reading, unlike code. */
export type CodeVariant = 'code' | 'text'

/**
 * `from` and `to` are positions in the document at the moment of asking, with `from` before `to`.
 * They aren't moved along when the text changes later.
 */
export type AskedSelection = { from: number; to: number; quote: string; lines: Lines; reference: CommentReference }

type CodeSessionOptions = {
  filename: string
  /** Needed if the file's name doesn't tell the language. */
  language?: string | undefined
  /** The element that the search card is rendered into. */
  findHost: HTMLElement
  hostPath: string
  initial: ReadText
  /** The element that the editor is rendered into. */
  parent: HTMLElement
  /**
   * How the session starts. An editable one can still become read-only, which `onUnsaveable`
   * tells.
   */
  readOnly: boolean
  variant: CodeVariant
  wrapLines: boolean
  /** Without it, the person can't ask about a selection. */
  onAsk?: (asked: AskedSelection) => void
  /**
   * Gets undefined while the search card is closed.
   */
  onFind: (find: CodeFind | undefined) => void
  onExternalChange: (change: ExternalChange) => void
  onStatus: OnSaveStatus
  onTooLarge: () => void
  onUnsaveable: () => void
}

/**
 * The caller owns the session and must end it with `destroy`, which also keeps the undo steps for
 * the next one.
 */
export type CodeSession = CommentMarkHost &
  Pick<LiveText, 'destroy' | 'flush' | 'placeLeft' | 'pull' | 'saveAgain'> & {
    view: EditorView
    openFind: () => void
    /** Writes edits that were left unsaved into the document, as if the person had typed them now. */
    putBack: (left: UnsavedEdits) => void
    setWrapLines: (wrapLines: boolean) => void
  }

/** Marks changes that the session makes itself, not the person. */
const external = Annotation.define<true>()

/** Longer lines aren't coloured, because that makes typing slow when lines wrap. */
const COLOURED_LINE_CHARS = 5000
/** In longer texts, matches are counted only when typing pauses. */
const COUNTED_AT_ONCE_CHARS = 200_000
const COUNTED_AFTER_MS = 200
/** How long the editor takes to finish composing a character. */
const COMPOSED_AFTER_MS = 60

/** The texts that the person has changed in this window, with what undo needs. */
const changedTexts = createLeftBehind<{ doc: Text; history: LeftCodeHistory }>()

/** An editor for a file. It shows what others write to the file and saves what the person types. */
export function createCodeSession(options: CodeSessionOptions): CodeSession {
  const { filename, findHost, hostPath, initial, onAsk, onExternalChange, onFind, onStatus, onUnsaveable, parent, variant } = options
  const { body, lineBreak } = textForm(initial.content)
  const [editing, language, wrapping] = [new Compartment(), new Compartment(), new Compartment()]
  const marks = createCommentMarks()
  // A read-only session doesn't look for a text that was left, and shows the file as it was read.
  const changed = options.readOnly ? undefined : changedTexts.take(hostPath)
  const readOnly = (isOn: boolean) => EditorState.readOnly.of(isOn)
  const wrap = (isOn: boolean): Extension => (isOn ? EditorView.lineWrapping : [])

  const view = new EditorView({
    parent,
    state: EditorState.create({
      doc: changed?.doc ?? Text.of(body.split(lineBreak)),
      extensions: [
        editing.of(readOnly(options.readOnly)),
        language.of([]),
        wrapping.of(wrap(options.wrapLines)),
        indentation(initial.content),
        codeHistory(changed?.history),
        drawSelection(),
        dropCursor(),
        highlightSpecialChars(),
        rectangularSelection(),
        EditorState.allowMultipleSelections.of(true),
        litLines,
        search({ literal: true, scrollToMatch, top: true, createPanel: () => ({ dom: findHost, top: true }) }),
        keymap.of([{ key: 'Escape', run: closeSearchPanel }, { key: 'Tab', run: insertIndent, shift: indentLess }, ...defaultKeymap]),
        variant === 'code'
          ? [
              lineNumbers(),
              highlightActiveLineGutter(),
              bracketMatching(),
              indentOnInput(),
              highlightSelectionMatches({ minSelectionLength: 2 }),
              syntaxHighlighting(syntaxClassHighlighter),
            ]
          : proseTheme,
        ostrelEditorTheme,
        onAsk ? askTooltip(ask) : [],
        marks.extension,
        EditorView.updateListener.of(({ docChanged, selectionSet, transactions }) => {
          // One update can hold several transactions, and the changes of each start from the
          // document that the one before it left, so they are passed on singly and in order. Undo
          // and `putBack` carry no external mark and so count as edits.
          for (const { annotation, changes, docChanged: isEdit } of transactions.map(readable))
            if (isEdit && !annotation) live.edited(changes)
          // Opening or closing the search card and changing its query arrive as effects, without
          // any change to the document.
          if (docChanged || selectionSet || transactions.some(({ effects }) => effects.length)) tellFind(docChanged)
        }),
      ],
    }),
  })

  view.scrollDOM.setAttribute(FILE_SCROLLER_ATTRIBUTE, '')
  // Keeps the text at a DOM position at the same height while the layout around it changes. Nodes
  // outside the content, such as line numbers, have no position in the document and are turned
  // down.
  const letLineGo = holdLine(view.scrollDOM, ({ node, offset }) => {
    if (!view.contentDOM.contains(node)) return undefined
    const at = view.posAtDOM(node, offset)
    return (top) => {
      // The text may have become shorter since the position was taken.
      const place = Math.min(at, view.state.doc.length)
      // Leaves room for two lines at the bottom edge. With a height of 400 and lines of 20, the
      // limit is 360, so a `top` of 390 becomes 360 and one of 120 stays. In a view lower than two
      // lines the margin is 0.
      const last = view.scrollDOM.getBoundingClientRect().height - 2 * view.defaultLineHeight * view.scaleY
      view.dispatch({ effects: EditorView.scrollIntoView(place, { y: 'start', yMargin: Math.min(top, Math.max(0, last)) }) })
      // Scrolls at once, not in the next frame.
      view.coordsAtPos(place)
    }
  })

  // Must be declared before the dispatch below, which already runs `tellFind` through the
  // listener.
  let counting: ReturnType<typeof setTimeout> | undefined
  // The first mark keeps the listener from reporting the change as an edit, the second keeps it
  // out of undo, and the third is CodeMirror's own sign for a change from elsewhere.
  const asOthers = [external.of(true), Transaction.addToHistory.of(false), Transaction.remote.of(true)]
  // What others have changed since then isn't the person's to undo.
  if (changed) {
    // The kept undo steps fit only the document they were left with. The view therefore starts
    // with that document, and this change then turns it into the file's present text.
    const before = changed.doc.sliceString(0, undefined, lineBreak)
    view.dispatch({ annotations: asOthers, changes: changesBetween(before, body, lineBreak) })
  }

  let unlit: ReturnType<typeof setTimeout> | undefined
  const live = createLiveText({
    files: textFiles,
    hostPath,
    initial,
    keeper: createEditKeeper(hostPath),
    onExternalChange,
    onStatus,
    onTooLarge: options.onTooLarge,
    onUnsaveable() {
      view.dispatch({ effects: editing.reconfigure(readOnly(true)) })
      onUnsaveable()
    },
    readOnly: options.readOnly,
    screen: {
      doc: () => view.state.doc,
      composed,
      takeIn(changes) {
        const ranges = changedRanges(changes)
        view.dispatch({
          annotations: asOthers,
          changes,
          ...(ranges.length && { effects: flashLines.of(ranges) }),
        })
        // Each change restarts the countdown, as the timer of an earlier one would put out the new
        // lines too soon.
        clearTimeout(unlit)
        unlit = setTimeout(() => view.dispatch({ effects: clearLitLines.of(null) }), FLASH_MS)
      },
    },
  })
  followOwnWrites()

  // Returns at once if no character is being composed. The wait also ends when the view leaves the
  // page, so that closing in the middle of a composition can't hold it up.
  async function composed() {
    while (view.composing && view.dom.isConnected) await new Promise((resolve) => setTimeout(resolve, COMPOSED_AFTER_MS))
  }

  function ask(state: EditorState) {
    const { from, to } = state.selection.main
    if (from === to) return
    // The box is measured anew at each call, so it follows the words when the text scrolls.
    const reference = { contextElement: view.scrollDOM, getBoundingClientRect: () => boxOf(view, { from, to }) }
    onAsk?.({ from, to, quote: state.doc.sliceString(from, to, '\n'), lines: selectedLines(state, { from, to }), reference })
  }

  // Each call cancels a count that is still waiting, so a card that has closed meanwhile isn't
  // reported as open. In a text of 250,000 characters, three keys typed 50 ms apart lead to one
  // count, 200 ms after the last. If only the selection moves, the count is told at once.
  function tellFind(isChanged: boolean) {
    clearTimeout(counting)
    const isOpen = searchPanelOpen(view.state)
    const tell = () => onFind(isOpen ? readCodeFind(view.state) : undefined)
    if (isOpen && isChanged && view.state.doc.length > COUNTED_AT_ONCE_CHARS) counting = setTimeout(tell, COUNTED_AFTER_MS)
    else tell()
  }

  // Decided once, from the first text and the first wrap setting: a line of 6000 characters leaves
  // the code plain if lines wrap, and coloured if they don't.
  const isColoured = variant === 'code' && !(options.wrapLines && hasLineOver(COLOURED_LINE_CHARS, body))
  if (isColoured)
    syntaxLanguage(options.language ?? getLanguageFromFilePath(filename))
      ?.load()
      .then(
        (support) => view.dispatch({ effects: language.reconfigure(support) }),
        () => {}, // Without its grammar, the code stays plain.
      )

  return {
    ...marks.hostOf(view),
    view,
    flush: live.flush,
    placeLeft: live.placeLeft,
    pull: live.pull,
    saveAgain: live.saveAgain,
    openFind: () => void openSearchPanel(view),
    // The changes carry no external mark, so the listener hands them to the live text like typing,
    // and undo can take them back. The caret goes to the end of the last changed range. Without
    // changes to place, or without a changed range, nothing happens.
    putBack(left) {
      const changes = live.placeLeft(left)
      const last = changes && changedRanges(changes).at(-1)
      if (last) view.dispatch({ changes, scrollIntoView: true, selection: { anchor: last.to }, userEvent: 'input.restore' })
    },
    setWrapLines: (isOn) => view.dispatch({ effects: wrapping.reconfigure(wrap(isOn)) }),
    async destroy() {
      // The view must outlive this wait, because the live text still reads the document from it
      // and may still take in changes. The state and the timers are dealt with afterwards for the
      // same reason.
      await live.destroy()
      const { state } = view
      const history = leaveCodeHistory(state)
      // Left under the path that the live text has now, which needn't be the `hostPath` that the
      // session began with.
      if (history) changedTexts.leave(live.path(), { doc: state.doc, history })
      clearTimeout(unlit)
      clearTimeout(counting)
      letLineGo()
      view.destroy()
    },
  }
}

const readable = (transaction: Transaction) => ({
  annotation: transaction.annotation(external),
  changes: transaction.changes,
  docChanged: transaction.docChanged,
})

/**
 * The detected unit is either a tab or a number of spaces: 4 becomes a string of four spaces.
 */
function indentation(text: string): Extension {
  const unit = detectIndent(text)
  return indentUnit.of(unit === '\t' ? unit : ' '.repeat(unit))
}

/** Tab indents at the caret, or indents every selected line. */
const insertIndent: Command = (view) => {
  const { state } = view
  // One range with selected text is enough to indent whole lines for all ranges. Otherwise one
  // unit is inserted at each caret.
  if (state.selection.ranges.some(({ empty }) => !empty)) return indentMore(view)
  // Returning false leaves the key unhandled, so Tab can still move the focus out of a read-only
  // text.
  if (state.readOnly) return false
  view.dispatch(state.replaceSelection(state.facet(indentUnit)), { scrollIntoView: true, userEvent: 'input.indent' })
  return true
}

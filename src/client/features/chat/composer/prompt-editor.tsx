import { baseKeymap, chainCommands, splitBlock } from '@milkdown/kit/prose/commands'
import { redo, undo } from '@milkdown/kit/prose/history'
import { keymap } from '@milkdown/kit/prose/keymap'
import { Slice, type Node } from '@milkdown/kit/prose/model'
import { EditorState, Selection, TextSelection, type Command, type Plugin } from '@milkdown/kit/prose/state'
import { EditorView, type NodeView } from '@milkdown/kit/prose/view'
import { skillMentionToken } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import {
  useCallback,
  startTransition,
  useContext,
  useEffect,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type Ref,
} from 'react'
import { createPortal } from 'react-dom'
import { commandKeyHeld } from '../../../../shared/os-conventions.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { late } from '../../../kit/ui/late.tsx'
import { proseHistory } from '../../../kit/undo/prose-history.ts'
import { isPersonWriting } from '../../../kit/keyboard-focus/person-writes.ts'
import { ComposerServicesContext } from './composer-services.ts'
import { LinkBar, LinkOpener, OPEN_LINK_KEY, type OpenLink } from './plugins/link-bar.tsx'
import { compositionPlugin } from '../../../kit/tools/composition.ts'
import { linkAtCaret, linksIn, linkSelectionToPasted, promptLinksPlugin, withCopiedLinks, type PromptLink } from './plugins/links.ts'
import { continueList, promptListsPlugin } from './plugins/lists.ts'
import { dispatchOwnStep } from './plugins/own-step.ts'
import { dispatchPaste, pastedPathsPlugin } from './plugins/pasted-path.ts'
import { promptPathsPlugin } from './plugins/paths.ts'
import { appendDictated, dictationKey, dictationPlugin, type DictationText } from './prompt-document/dictation.ts'
import { AppMention, WrittenSkill } from './prompt-document/mentions.tsx'
import { promptDocFromPastedText, promptDocFromText, promptTextFromDoc } from './prompt-document/prompt-text.ts'
import { appOfNode, promptSchema } from './prompt-document/schema.ts'
import { readingKeyOf, scrollRoomInText, type ReadingKey } from './reading-keys.ts'
import { applyMenuEntry } from './slash-menu/apply-menu-entry.ts'
import { entryId, highlightedPlace, menuEntries, type MenuEntry, type MenuSource } from './slash-menu/entries.ts'
import { CLOSED, slashMenuKey, slashMenuPlugin, type SlashMenu, type SlashMenuMeta } from './slash-menu/slash-range.ts'

const SlashMenuPanel = late(async () => (await import('./slash-menu/slash-menu.tsx')).SlashMenuPanel)

export type PromptEditorHandle = {
  focus: () => void
  moveCaretToEnd: () => void
  /** Inserts text at the caret, with spaces between it and the words around it. */
  insertText: (text: string) => void
  insertSkill: (id: string) => void
  /** Adds dictated words at the end or in place of earlier ones. Returns false if the field is gone. */
  appendDictated: (words: string, instead?: string) => boolean
  /** Replaces the text and clears the undo history. */
  replace: (text: string) => void
  /** Inserts text before everything written, keeping the caret and the undo history. Returns false if the field is gone. */
  prepend: (text: string) => boolean
}

/** A paste, or a drop of text. */
export type Pasting = Pick<ClipboardEvent, 'clipboardData' | 'preventDefault'>

type PromptEditorProps = MenuSource & {
  ref?: Ref<PromptEditorHandle>
  /** Takes the focus when rendered, unless the person is writing elsewhere. */
  autoFocus?: boolean
  /** Set for the field that the window's shortcut to the reply box focuses. */
  isKeyboardHome?: boolean
  /** The composer's frame. */
  bounds?: HTMLElement | null
  /** The initial text. Change it later through the handle. */
  defaultValue?: string
  dictating?: boolean
  dictatingWords?: DictationText
  disabled?: boolean
  /** The field's name for screen readers, if the placeholder doesn't say it. */
  label?: string
  placeholder?: string
  onChange?: (text: string) => void
  onCommandEnter?: () => void
  onNewLine?: () => void
  /** Sees every paste first. Returns true if it has handled the paste. */
  onPaste?: (event: Pasting) => boolean
  onSubmit?: () => void
  /** Called for a key such as Page Up that has nothing to scroll in the text. */
  onReadingKey?: (key: ReadingKey) => void
}

type Chip = { id: number; element: HTMLElement; node: Node }
const platform = api?.platform ?? 'linux'

/** The field for writing a prompt: plain text with chips, links, lists and paths. */
export function PromptEditor(props: PromptEditorProps) {
  const { bounds, dictating = false, dictatingWords, disabled = false, isKeyboardHome, label, placeholder, ref } = props
  const services = useContext(ComposerServicesContext)
  const menuId = useId()
  const [view, setView] = useState<EditorView>()
  const [menu, setMenu] = useState<SlashMenu>(CLOSED)
  const [link, setLink] = useState<PromptLink>()
  const [hasFocus, setHasFocus] = useState(false)
  const [chips, setChips] = useState<readonly Chip[]>([])
  const opener = useRef<OpenLink>(undefined)
  const setOpener = useCallback((open: OpenLink | undefined) => void (opener.current = open), [])
  const latest = useRef({ props, services })
  useLayoutEffect(() => {
    latest.current = { props, services }
  })

  // The editor lives as long as its element, so it reads changing props from `latest`.
  const current = useRef<EditorView>(undefined)
  const [mount] = useState(() => (element: HTMLDivElement | null) => {
    if (!element) return undefined
    const made = createView(element)
    current.current = made
    // A transition, so that the first paint doesn't wait for another render.
    startTransition(() => setView(made))
    if (latest.current.props.autoFocus && !isPersonWriting()) made.focus()
    return () => made.destroy()
  })

  function createView(element: HTMLElement): EditorView {
    const entriesOf = (state: EditorState): MenuEntry[] => {
      const open = slashMenuKey.getState(state)?.menu
      return open ? menuEntries(open, latest.current.props) : []
    }
    const chipView = (node: Node): NodeView => {
      const dom = document.createElement('span')
      const chip = { id: ++lastChip, element: dom, node }
      setChips((now) => [...now, chip])
      return { dom, destroy: () => setChips((now) => now.filter((each) => each !== chip)) }
    }
    const openLink = (target: PromptLink | undefined, inOwnTab: boolean) => {
      if (target) opener.current?.(target.href, inOwnTab)
      return target !== undefined
    }
    const submit = (how: 'onSubmit' | 'onCommandEnter') => () => {
      latest.current.props[how]?.()
      return true
    }
    const newLine: Command = (...now) => {
      latest.current.props.onNewLine?.()
      return chainCommands(continueList, splitBlock)(...now)
    }
    const plugins: Plugin[] = [
      slashMenuPlugin,
      keymap({
        Enter: submit('onSubmit'),
        'Mod-Enter': submit('onCommandEnter'),
        'Shift-Enter': newLine,
        'Alt-Enter': newLine,
        [OPEN_LINK_KEY]: (state) => openLink(linkAtCaret(state), false),
        'Mod-z': undo,
        'Shift-Mod-z': redo,
        'Mod-y': redo,
      }),
      keymap(baseKeymap),
      proseHistory(),
      compositionPlugin,
      promptLinksPlugin,
      promptListsPlugin(),
      promptPathsPlugin(platform),
      pastedPathsPlugin,
      dictationPlugin,
    ]
    const doc = promptDocFromText(latest.current.props.defaultValue ?? '')
    const made: EditorView = new EditorView(
      { mount: element },
      {
        state: EditorState.create({ doc, plugins, selection: Selection.atEnd(doc) }),
        editable: () => !latest.current.props.disabled,
        nodeViews: { app: chipView, skill: chipView },
        clipboardTextSerializer: (slice) =>
          slice.content.textBetween(0, slice.content.size, '\n', (node) => node.type.spec.leafText?.(node) ?? ''),
        dispatchTransaction(transaction) {
          const state = made.state.apply(transaction)
          made.updateState(state)
          setMenu(slashMenuKey.getState(state) ?? CLOSED)
          setLink((before) => {
            const now = linkAtCaret(state)
            // Keep the same object while the person types in the link, so that its bar stays open.
            return before && now && before.from === now.from && before.href === now.href ? before : now
          })
          if (transaction.docChanged) latest.current.props.onChange?.(promptTextFromDoc(state.doc))
        },
        attributes(state): Record<string, string> {
          const isEmpty = state.doc.childCount === 1 && state.doc.firstChild?.content.size === 0
          return isEmpty && !dictationKey.getState(state)?.dictating ? { 'data-empty': '' } : {}
        },
        handleKeyDown(_, event) {
          // Ignore Enter while it is still held down from the press that led here.
          if (event.key === 'Enter' && event.repeat && !event.altKey && !event.shiftKey) return true
          const { onReadingKey } = latest.current.props
          const reading = onReadingKey && readingKeyOf(event, platform === 'darwin', scrollRoomInText(made))
          if (reading) {
            onReadingKey(reading)
            return true
          }
          const entries = entriesOf(made.state)
          const open = slashMenuKey.getState(made.state)
          if (!open?.menu || !entries.length || event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return false
          const tell = (meta: SlashMenuMeta) => made.dispatch(made.state.tr.setMeta(slashMenuKey, meta))
          const count = entries.length
          const from = highlightedPlace(open, entries)
          if (event.key === 'Enter' && from === undefined) return false
          if (event.key === 'ArrowDown') tell({ type: 'step', direction: 1, count, from })
          else if (event.key === 'ArrowUp') tell({ type: 'step', direction: -1, count, from })
          else if (event.key === 'Escape') {
            tell({ type: 'close' })
            event.stopPropagation()
          } else if (event.key === 'Enter' || event.key === 'Tab') {
            const chosen = entries[open.index]
            if (chosen) applyMenuEntry(made, open.menu, chosen)
          } else return false
          return true
        },
        handleClick(_, position, event) {
          if (!commandKeyHeld(event)) return false
          return openLink(
            linksIn(made.state.doc).find(({ from, to }) => from <= position && position <= to),
            true,
          )
        },
        handlePaste(_, { clipboardData }) {
          readCaret(made)
          return paste(made, clipboardData)
        },
        handleDrop(_, { clientX, clientY, dataTransfer }) {
          const place = made.posAtCoords({ left: clientX, top: clientY })
          // A dragged link's text already includes its address.
          if (!place || !foreignWords(dataTransfer) || dataTransfer?.types.includes('text/uri-list')) return false
          made.focus()
          made.dispatch(made.state.tr.setSelection(TextSelection.near(made.state.doc.resolve(place.pos))))
          return paste(made, dataTransfer)
        },
        handleScrollToSelection: isCaretInView,
        handleDOMEvents: {
          focus: () => startTransition(() => setHasFocus(true)),
          blur: () => setHasFocus(false),
          // Runs before the editor reads the paste, because a text that becomes a file can have millions of lines.
          paste: (_, event) => made.editable && !made.composing && (latest.current.props.onPaste?.(event) ?? false),
          // Dropped files are for the region around the composer, dropped text is for the editor.
          drop: (_, event) => {
            const { dataTransfer: clipboardData } = event
            if (clipboardData?.types.includes('Files')) return true
            // Text from elsewhere is limited like a paste. The person's own text is only moved.
            const isOwn = made.dragging !== null
            return !isOwn && (latest.current.props.onPaste?.({ clipboardData, preventDefault: () => event.preventDefault() }) ?? false)
          },
        },
      },
    )
    return made
  }

  function paste(made: EditorView, data: DataTransfer | null): boolean {
    const words = foreignWords(data)
    if (!words) return false
    const { html, text } = words
    const linked = linkSelectionToPasted(made.state, text)
    if (linked) dispatchOwnStep(made, linked)
    else {
      const doc = promptDocFromPastedText(withCopiedLinks(text, html), latest.current.props.skills ?? [])
      const transaction = made.state.tr
        .replaceSelection(new Slice(doc.content, 1, 1))
        .scrollIntoView()
        .setMeta('uiEvent', 'paste')
      const { missingPaths } = latest.current.services
      dispatchPaste(made, transaction, text, { platform, homeDir: api?.homeDir ?? '', missingPaths })
    }
    return true
  }

  // Makes the editor check again whether it is editable.
  useEffect(() => view?.setProps({}), [view, disabled])
  useEffect(() => {
    view?.dispatch(view.state.tr.setMeta(dictationKey, { dictating, words: dictatingWords }))
  }, [view, dictating, dictatingWords])

  useImperativeHandle(ref, () => handleOf(() => current.current), [])

  const isAsked = menu.menu !== undefined
  useEffect(() => {
    if (isAsked) latest.current.services.onSlash?.()
  }, [isAsked])
  const entries = menu.menu && hasFocus ? menuEntries(menu.menu, props) : []
  const isMenuOpen = entries.length > 0
  const highlighted = highlightedPlace(menu, entries)
  const choose = (entry: MenuEntry) => {
    if (view && menu.menu) applyMenuEntry(view, menu.menu, entry)
  }
  return (
    <>
      <div
        aria-activedescendant={highlighted === undefined ? undefined : entryId(menuId, highlighted)}
        aria-controls={isMenuOpen ? menuId : undefined}
        aria-disabled={disabled || undefined}
        aria-label={label ?? placeholder}
        aria-multiline
        aria-placeholder={placeholder}
        className="prompt-editor shrink-0 grow text-read outline-none"
        data-keyboard-home={isKeyboardHome ? '1' : undefined}
        data-placeholder={placeholder}
        ref={mount}
        role="textbox"
        spellCheck
        suppressContentEditableWarning
      />
      {chips.map(({ element, id, node }) => createPortal(<PromptChip node={node} skills={props.skills} />, element, id))}
      <LinkOpener onOpener={setOpener} />
      {view && isMenuOpen && (
        <SlashMenuPanel
          bounds={bounds}
          entries={entries}
          highlighted={highlighted}
          id={menuId}
          onChoose={choose}
          state={menu}
          view={view}
        />
      )}
      {view && link && hasFocus && !isMenuOpen && <LinkBar link={link} onOpen={() => opener.current?.(link.href, false)} view={view} />}
    </>
  )
}

function PromptChip({ node, skills }: { node: Node; skills: MenuSource['skills'] }) {
  if (node.type === promptSchema.nodes.app) return <AppMention app={appOfNode(node)} />
  const name = String(node.attrs.name)
  return <WrittenSkill label={skills?.find(({ id }) => id === name)?.qualifiedName} name={name} />
}

let lastChip = 0

/** Slides and documents use their own characters for line breaks within a paragraph. */
const LINE_END = /\r\n?|[\v\u2028\u2029]/g

/**
 * Text from another program, taken from its plain version because the HTML doesn't show every line break. Returns undefined for text copied
 * from a composer, which carries its chips and marks.
 */
function foreignWords(data: DataTransfer | null): { html: string; text: string } | undefined {
  const html = data?.getData('text/html') ?? ''
  const text = (data?.getData('text/plain') ?? '').replace(LINE_END, '\n')
  return html.includes('data-prompt-line') || text === '' ? undefined : { html, text }
}

/**
 * The editor learns of a moved caret only from a later event. Text that arrives from outside must read the caret first, or it would jump
 * back.
 */
function readCaret(view: EditorView): void {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = document.getSelection() ?? {}
  if (!view.hasFocus() || view.composing || !anchorNode || !focusNode || !view.dom.contains(anchorNode) || !view.dom.contains(focusNode))
    return
  const { doc, selection, tr } = view.state
  const place = (node: globalThis.Node, offset = 0) => doc.resolve(view.posAtDOM(node, offset))
  const shown = TextSelection.between(place(anchorNode, anchorOffset), place(focusNode, focusOffset))
  if (!shown.eq(selection)) view.dispatch(tr.setSelection(shown))
}

/** If the caret is in view, as it usually is, the containers around the field needn't be checked for scrolling. */
function isCaretInView(view: EditorView): boolean {
  const frame = view.dom.parentElement?.getBoundingClientRect()
  if (!frame || frame.top < 0 || frame.bottom > innerHeight) return false
  const { bottom, top } = view.coordsAtPos(view.state.selection.head, 1)
  return top >= frame.top && bottom <= frame.bottom
}

function handleOf(viewOf: () => EditorView | undefined): PromptEditorHandle {
  const withView = (work: (view: EditorView) => void): boolean => {
    const view = viewOf()
    if (!view || view.isDestroyed) return false
    work(view)
    return true
  }
  const insertText = (text: string) =>
    withView((view) => {
      readCaret(view)
      const { $from, $to } = view.state.selection
      const before = $from.nodeBefore
      const lead = before && !/\s$/.test(before.text ?? '') ? ' ' : ''
      const trail = /^\s/.test($to.nodeAfter?.text ?? '') ? '' : ' '
      const { content } = promptDocFromText(`${lead}${text}${trail}`)
      dispatchOwnStep(view, view.state.tr.replaceSelection(new Slice(content, 1, 1)).scrollIntoView())
    })
  return {
    insertText,
    insertSkill: (id) => insertText(skillMentionToken(id)),
    focus: () => withView((view) => view.focus()),
    moveCaretToEnd: () => withView((view) => view.dispatch(view.state.tr.setSelection(Selection.atEnd(view.state.doc)).scrollIntoView())),
    appendDictated: (words, instead) =>
      withView((view) => {
        readCaret(view)
        dispatchOwnStep(view, appendDictated(view.state, words, instead))
      }),
    replace: (text) =>
      withView((view) => {
        const doc = promptDocFromText(text)
        const dictation = dictationKey.getState(view.state)
        view.updateState(EditorState.create({ doc, plugins: view.state.plugins, selection: Selection.atEnd(doc) }))
        // Only a transaction tells the panels at the text about the change.
        view.dispatch(view.state.tr.setMeta(dictationKey, dictation))
      }),
    prepend: (text) =>
      withView((view) => {
        readCaret(view)
        const { doc, tr } = view.state
        const { content } = promptDocFromText(text)
        // Not an undo step, so that undo doesn't remove the text again.
        const transaction =
          doc.textContent === '' && doc.childCount === 1 && doc.content.size === 2 ? tr.replaceWith(0, 2, content) : tr.insert(0, content)
        view.dispatch(transaction.setMeta('addToHistory', false))
      }),
  }
}

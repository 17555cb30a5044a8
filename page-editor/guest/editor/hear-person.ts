import type { EditorMessage, PageEditorBoot } from '../../../src/shared/page-editor/messages.ts'
import type { InputGate } from '../start.ts'
import type { Bar } from './bar.ts'
import type { EditedPage } from './edited-page.ts'
import { blockOf, BY_SCRIPT, NOT_HERE, selectedRange, type Parts } from './parts.ts'
import type { Typing } from './typing.ts'

type PersonServices = {
  bar: Bar
  edited: EditedPage
  gate: InputGate
  os: PageEditorBoot['os']
  parts: Parts
  tell: (message: EditorMessage) => void
  typing: Typing
}

/** Nothing in them is the file's own words. */
const SHUT = 'iframe, object, embed, canvas, video, audio, svg, math, input, select, textarea'

/** So far above or below words, in pixels, a press still means them. */
const BESIDE = 64

function stop(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Takes what the person does in the page before the page hears of it. Answers who waits for a word that is being put together. */
export function hearPerson({ bar, edited, gate, os, parts, tell, typing }: PersonServices) {
  const { saving, screen } = edited
  let isComposing = false
  let composition: PromiseWithResolvers<void> | undefined
  const isCommand = (event: MouseEvent | KeyboardEvent) => (os === 'mac' ? event.metaKey : event.ctrlKey)

  /** What a press at a place picks, or why it picks nothing. */
  function partAt(
    target: EventTarget | undefined,
    x: number,
    y: number,
  ): { picture?: HTMLImageElement; block?: HTMLElement; why?: string } {
    if (target instanceof HTMLImageElement) return screen.entryOf(target) ? { picture: target } : { why: BY_SCRIPT }
    if (!(target instanceof Element)) return {}
    if (target.closest(SHUT)) return { why: NOT_HERE }
    const words = wordsAt(target, x, y)
    if (words) return { block: blockOf(words.offsetNode.parentElement) }
    return target.childNodes.length ? {} : { block: blockOf(target) }
  }
  function wordsAt(within: Element, x: number, y: number): CaretPosition | undefined {
    const near = document.caretPositionFromPoint(x, y)
    return near?.offsetNode instanceof Text && within.contains(near.offsetNode) && near.offsetNode.data.trim() ? near : undefined
  }
  /** The nearest words above or below a press that is in none, and how far away: the browser would put no caret there. */
  function wordsBeside(target: EventTarget | undefined, x: number, pressedY: number): { block: HTMLElement; by: number } | undefined {
    if (!(target instanceof Element)) return undefined
    for (let away = 0; away <= BESIDE; away += 4)
      for (const by of [-away, away]) {
        const y = pressedY + by
        const block = blockOf(wordsAt(target, x, y)?.offsetNode.parentElement)
        const { bottom = 0, top = 0 } = block?.getBoundingClientRect() ?? {}
        if (block && top <= y && y <= bottom) return { block, by }
      }
    return undefined
  }
  /** Picks what the person presses. Answers whether the browser has yet to put the caret there. */
  function pick(path: EventTarget[], x: number, y: number): boolean {
    bar.commit()
    const { block: pressed, picture, why } = partAt(path[0], x, y)
    const isIn = pressed !== undefined && path.includes(pressed)
    const beside = isIn || picture || why ? undefined : wordsBeside(path[0], x, y)
    const block = isIn ? pressed : beside?.block
    const refused = block ? parts.openIn(block) : why
    if (block && refused === undefined) {
      if (beside) putCaret(block, x, y + beside.by)
      return !beside
    }
    if (refused !== undefined) bar.say(refused, { x, y })
    parts.close()
    parts.choose(picture)
    return false
  }
  function putCaret(block: HTMLElement, x: number, y: number) {
    block.focus({ preventScroll: true })
    const near = document.caretPositionFromPoint(x, y)
    if (near && block.contains(near.offsetNode)) getSelection()?.collapse(near.offsetNode, near.offset)
  }
  function press(event: MouseEvent) {
    event.stopImmediatePropagation()
    // The browser puts the caret into words that are open by now.
    if (!pick(event.composedPath(), event.clientX, event.clientY)) event.preventDefault()
  }
  /** The same for a press that came before there was anybody to hear it. */
  function pressedAt({ x, y }: { x: number; y: number }) {
    const path: Element[] = []
    for (let at = document.elementFromPoint(x, y); at; at = at.parentElement) path.push(at)
    const block = pick(path, x, y) && parts.open()?.block
    if (block) putCaret(block, x, y)
  }
  function key(event: KeyboardEvent) {
    const name = event.key.toLowerCase()
    if (isCommand(event)) {
      saving.hurry()
      if (name === 'z' || (name === 'y' && os !== 'mac')) {
        stop(event)
        return typing.step(name === 'y' || event.shiftKey ? 'redo' : 'undo')
      }
    }
    // While nothing is picked, keys are the page's.
    if (!parts.picked()) return undefined
    if (event.key === 'Escape') {
      stop(event)
      parts.close()
      return parts.choose(undefined)
    }
    // By the keyboard alone, this is the way to the bar.
    if (event.key === 'Tab' && !isCommand(event)) {
      stop(event)
      return bar.focus()
    }
    event.stopImmediatePropagation()
    followArrow(event)
    const at = selectedRange()
    // A button would take it for a press.
    if (event.key === ' ' && !composition && at?.startContainer.parentElement?.closest('button, summary')) {
      stop(event)
      parts.open()?.type(at, ' ')
    }
    return undefined
  }

  /** Whoever has no mouse gets into the words by a link or a button that has the focus. */
  const pressedByKey = (pressed: Element) => parts.openNext(pressed, 'on') || parts.openNext(pressed, 'back')

  /** An arrow at the edge of the open words leads on to the next ones. */
  function followArrow({ altKey, ctrlKey, key: arrow, metaKey, shiftKey }: KeyboardEvent) {
    const open = parts.open()
    const before = getSelection()
    if (!arrow.startsWith('Arrow') || altKey || ctrlKey || metaKey || shiftKey || !open || !before?.isCollapsed) return
    const { focusNode, focusOffset } = before
    // The browser has moved the caret by then, if it can.
    setTimeout(() => {
      const now = getSelection()
      if (parts.open() !== open || now?.focusNode !== focusNode || now?.focusOffset !== focusOffset) return
      parts.leadOn(arrow)
    })
  }

  /** What changes nothing. Answers whether it was that. */
  function watch(event: Event): boolean {
    switch (event.type) {
      case 'pointermove': {
        const { clientX, clientY } = event as PointerEvent
        const { block, picture } = partAt(event.composedPath()[0], clientX, clientY)
        const part = picture ?? block
        const entry = part === parts.open()?.block ? undefined : screen.entryOf(part)
        bar.hover(entry && part && (picture || screen.isAsWritten(part, entry.node)) ? part : undefined)
        return true
      }
      case 'scroll':
      case 'resize':
        bar.hover(undefined)
        bar.follow()
        return true
      case 'blur':
        if (event.target === window) saving.hurry()
        return true
      case 'pagehide': {
        const unsaved = edited.unsaved()
        if (unsaved) tell(unsaved)
        return true
      }
      case 'compositionstart':
        isComposing = true
        composition ??= Promise.withResolvers()
        parts.open()?.composing()
        return true
      case 'compositionend':
        isComposing = false
        // The last letters are in the page only after this. The next word may have begun by then.
        setTimeout(() => {
          if (isComposing) return
          parts.open()?.composed()
          composition?.resolve()
          composition = undefined
        })
        return true
      default:
        return false
    }
  }

  /** The next editor goes on with it. */
  function tellEarly() {
    if (gate.early.length) tell({ type: 'typed', words: gate.early })
  }

  gate.hear = (event) => {
    // The browser ends a composition with an event that it does not trust itself.
    const isOwn = event.isTrusted || (isComposing && event.type === 'compositionend')
    if (!isOwn) return
    // A chord is the page's everywhere but in a field.
    const isChord = event instanceof KeyboardEvent && isCommand(event) && !bar.isTypedIn()
    if (bar.isOver(event) && !isChord) {
      bar.hover(undefined)
      return edited.noteInput()
    }
    if (watch(event)) return
    edited.noteInput()
    if (edited.isLeaving()) {
      gate.note(event)
      tellEarly()
      return stop(event)
    }
    gate.early.length = 0
    if (event instanceof KeyboardEvent) {
      if (event.type === 'keydown') key(event)
      else if (parts.picked()) event.stopImmediatePropagation()
      if (event.type === 'keyup') parts.caretMoved()
    } else if (event instanceof MouseEvent) {
      // With the command key, a press is the page's own.
      if (isCommand(event)) return
      if (event.type === 'mouseup') parts.caretMoved()
      if (event.type === 'mousedown' && event.button === 0) press(event)
      else if (/^(?:pointer|mouse)(?:down|up)$/.test(event.type)) event.stopImmediatePropagation()
      else {
        stop(event)
        if (event.type === 'click' && event.detail === 0 && !parts.picked()) pressedByKey(event.target as Element)
      }
    } else if (event.type === 'submit') stop(event)
    else if (parts.open()) {
      if (event instanceof InputEvent && event.type === 'beforeinput' && typing.take(event)) event.preventDefault()
      event.stopImmediatePropagation()
    }
  }
  return { composed: () => composition?.promise, pressedAt, tellEarly }
}

import { PAGE_EDIT_PARAM } from '../../src/shared/browser/page-edit-address.ts'
import { EARLY_KEYS, PAGE_EDITOR_BOOT_CHANNEL, type EarlyWords } from '../../src/shared/page-editor/messages.ts'

export type EditorChannel = { send(value: unknown): void; onMessage(listener: (value: unknown) => void): void }
/** Receives all input of the person before the page does. */
export type InputGate = {
  hear: (event: Event) => void
  /** Adds an event to `early`, if it places the caret or types. */
  note: (event: Event) => void
  /** What the person did before the editor had loaded. */
  early: EarlyWords
}

/**
 * The events that the page doesn't receive while it is edited. The last ones come too late to be prevented, and are only observed:
 * compositions are left to the browser.
 */
const HEARD = `pointerdown pointerup mousedown mouseup click auxclick dblclick submit dragstart drop
  keydown keypress keyup beforeinput input paste cut copy
  pointermove compositionstart compositionend focusin focusout blur scroll resize pagehide`.split(/\s+/)

/** Earlier input was meant for the page itself, unless it was already being edited. */
const RECENT_MS = 3000

type Names = { param: string; boot: string; heard: string[]; recentMs: number; keys: typeof EARLY_KEYS }
const NAMES: Names = { param: PAGE_EDIT_PARAM, boot: PAGE_EDITOR_BOOT_CHANNEL, heard: HEARD, recentMs: RECENT_MS, keys: EARLY_KEYS }

/** Runs in every page. It does little unless the page's address says that the page is open for editing. */
export const startScript = (): string => `(${start.toString()})(${JSON.stringify(NAMES)})`

/** This function is sent to the page as text, so it can't use anything from outside itself. */
const start = (names: Names) => (channel: EditorChannel) => {
  if (top !== self) return
  const early: (EarlyWords[number] & { at: number })[] = []
  function note(event: Event) {
    if (event instanceof MouseEvent && event.type === 'mousedown' && event.button === 0) {
      if (early.at(-1)?.text === '') early.pop()
      early.push({ at: Date.now(), text: '', pressed: { x: event.clientX, y: event.clientY } })
    } else if (event instanceof KeyboardEvent && event.type === 'keydown' && !event.ctrlKey && !event.metaKey) {
      const letter = names.keys[event.key] ?? event.key
      if (letter.length !== 1) return
      if (!early.length) early.push({ at: Date.now(), text: '' })
      early[early.length - 1].text += letter
    }
  }
  if (!location.href.includes(names.param)) {
    // After turning on editing, the person may start typing before the editor's page has loaded. That input is kept for the editor.
    let editedSince = Infinity
    const tell = () => {
      const words = early.filter(({ at }) => at >= editedSince)
      if (words.length) channel.send({ type: 'typed', words })
    }
    const hear = (event: Event) => {
      while (early.length && early[0].at < Math.min(editedSince, Date.now() - names.recentMs)) early.shift()
      // If an element of the page has the focus, the keys are meant for it.
      const isForPage = event instanceof KeyboardEvent && (!early.length || event.target !== document.body)
      if (!event.isTrusted || isForPage) return
      note(event)
      tell()
    }
    for (const type of ['mousedown', 'keydown']) addEventListener(type, hear, true)
    channel.onMessage((value) => {
      editedSince = (value as { editedSince?: number }).editedSince ?? Infinity
      tell()
    })
    return
  }
  const gate: InputGate = {
    early,
    note,
    hear(event) {
      if (!event.isTrusted) return
      note(event)
      if (!/^(?:click|submit|beforeinput)$/.test(event.type)) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
  }
  // Add these before any listener of the page.
  for (const type of names.heard) addEventListener(type, (event) => gate.hear(event), { capture: true, passive: false })
  channel.onMessage((boot) => {
    const { bundle, error } = boot as { bundle?: string; error?: string }
    // Without an editor, the page works as usual.
    if (error !== undefined) gate.hear = () => {}
    if (bundle === undefined) return
    // The page's content policy doesn't apply here, and the page can't reach what runs here.
    // oxlint-disable-next-line no-eval -- The app's own script, in a world that only the app reaches.
    const editor = (0, eval)(`${bundle}\n;script`) as { startEditor(services: object): void }
    editor.startEditor({ boot, channel, gate })
  })
  channel.send([names.boot])
}

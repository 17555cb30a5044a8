import { PAGE_EDIT_PARAM } from '../../src/shared/browser/page-edit-address.ts'
import { EARLY_KEYS, PAGE_EDITOR_BOOT_CHANNEL, type EarlyWords } from '../../src/shared/page-editor/messages.ts'

export type EditorChannel = { send(value: unknown): void; onMessage(listener: (value: unknown) => void): void }
/** All that the person does in the page comes here before the page hears of it. */
export type InputGate = {
  hear: (event: Event) => void
  /** Adds an event to `early`, if it says where words belong or types them. */
  note: (event: Event) => void
  /** What the person did while there was nobody to take it. */
  early: EarlyWords
}

/**
 * What the page is kept from hearing while it is edited. The last ones are told too late to be held back, and only watched: a composition
 * is left to the browser.
 */
const HEARD = `pointerdown pointerup mousedown mouseup click auxclick dblclick submit dragstart drop
  keydown keypress keyup beforeinput input paste cut copy
  pointermove compositionstart compositionend focusin focusout blur scroll resize pagehide`.split(/\s+/)

/** What was done longer ago was for the page that is there, unless it was being edited by then. */
const RECENT_MS = 3000

type Names = { param: string; boot: string; heard: string[]; recentMs: number; keys: typeof EARLY_KEYS }
const NAMES: Names = { param: PAGE_EDIT_PARAM, boot: PAGE_EDITOR_BOOT_CHANNEL, heard: HEARD, recentMs: RECENT_MS, keys: EARLY_KEYS }

/** For every page: it does little where the page's address does not say that it is open for editing. */
export const startScript = (): string => `(${start.toString()})(${JSON.stringify(NAMES)})`

/** Handed over as text: it may use nothing from outside itself. */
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
    // Whoever turns on editing may be here before the window takes what they do: that is for the editor.
    let editedSince = Infinity
    const tell = () => {
      const words = early.filter(({ at }) => at >= editedSince)
      if (words.length) channel.send({ type: 'typed', words })
    }
    const hear = (event: Event) => {
      while (early.length && early[0].at < Math.min(editedSince, Date.now() - names.recentMs)) early.shift()
      // What has the keyboard in the page takes them.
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
  // Before any listener of the page's own.
  for (const type of names.heard) addEventListener(type, (event) => gate.hear(event), { capture: true, passive: false })
  channel.onMessage((boot) => {
    const { bundle, error } = boot as { bundle?: string; error?: string }
    // Where there is no editor, the page is as it always is.
    if (error !== undefined) gate.hear = () => {}
    if (bundle === undefined) return
    // The page's rules for scripts do not hold here, nor does it reach what runs here.
    // oxlint-disable-next-line no-eval -- The app's own script, in a world that only the app reaches.
    const editor = (0, eval)(`${bundle}\n;script`) as { startEditor(services: object): void }
    editor.startEditor({ boot, channel, gate })
  })
  channel.send([names.boot])
}

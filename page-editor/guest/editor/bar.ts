import { OWN_ATTRIBUTE } from './page-scripts.ts'

export type BarAct = 'around' | 'up' | 'down' | 'duplicate' | 'remove'
export type BarContent = {
  acts: readonly BarAct[]
  /** The address of the link under the caret. */
  link?: string
  /** The description of the picked picture. */
  description?: string
  colours?: Readonly<Record<string, string>>
}
export type BarServices = {
  act: (act: BarAct) => void
  setLink: (address: string) => void
  setDescription: (text: string) => void
  setColour: (name: string) => void
  replacePicture: (file: File) => Promise<void>
}

const LABELS: Record<BarAct, string> = {
  around: 'Select around',
  up: 'Move up',
  down: 'Move down',
  duplicate: 'Duplicate',
  remove: 'Remove',
}
const NOTE_MS = 3000
const GAP = 8
/** The app's own look, which no page's rules reach. */
const STYLE = `
:host { all: initial; position: fixed; inset: 0; width: 100%; height: 100%; margin: 0; padding: 0; border: 0; background: none; pointer-events: none; overflow: visible;
  --ground: oklch(1 0 0); --ink: oklch(0.265 0.012 60); --quiet: oklch(0.475 0.012 70); --line: oklch(0.35 0.03 62 / 13%); --over: oklch(0.35 0.03 62 / 8%); --on: oklch(0.45 0.077 212); --field: oklch(0.622 0.013 70) }
@media (prefers-color-scheme: dark) { :host { --ground: oklch(0.28 0.007 58); --ink: oklch(0.915 0.008 85); --quiet: oklch(0.72 0.01 82); --line: oklch(0.95 0.02 75 / 11%); --over: oklch(0.95 0.02 75 / 8%); --on: oklch(0.79 0.078 205); --field: oklch(0.57 0.011 78) } }
* { box-sizing: border-box; font: 13px/18px system-ui, sans-serif }
.line { position: fixed; border-radius: 3px; pointer-events: none }
.hover { box-shadow: 0 0 0 1px color-mix(in oklch, var(--on) 45%, transparent) }
.pick { box-shadow: 0 0 0 1.5px var(--on) }
.bar, .note { position: fixed; color: var(--ink); background: var(--ground); border-radius: 10px; box-shadow: 0 0 0 1px var(--line), 0 4px 16px rgb(0 0 0 / 14%); pointer-events: auto }
.bar { display: flex; flex-wrap: wrap; align-items: center; gap: 2px; padding: 4px; max-width: calc(100vw - 16px) }
.note { padding: 6px 10px; pointer-events: none }
button { height: 28px; padding: 0 8px; border: 0; border-radius: 6px; color: inherit; background: none }
button:hover { background: var(--over) }
:focus-visible { outline: 2px solid var(--on); outline-offset: 1px }
label { display: flex; align-items: center; gap: 6px; padding: 0 6px; color: var(--quiet) }
input:not([type=file]) { width: 180px; height: 28px; padding: 0 8px; color: var(--ink); background: none; border: 1px solid var(--field); border-radius: 6px }
.colour { width: 20px; height: 20px; margin: 0 3px; padding: 0; border-radius: 50%; box-shadow: inset 0 0 0 1px var(--line) }
[hidden] { display: none !important }
`

export type Bar = ReturnType<typeof createBar>

/** What the editor draws over the page: lines around parts, a note, and what can be done with the part that is picked. */
export function createBar(page: Document, services: BarServices) {
  const host = page.createElement('div')
  host.setAttribute(OWN_ATTRIBUTE, '')
  // Above whatever the page draws.
  host.popover = 'manual'
  const root = host.attachShadow({ mode: 'closed' })
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(STYLE)
  root.adoptedStyleSheets = [sheet]

  const make = <Name extends 'button' | 'div' | 'input' | 'label'>(name: Name, set: object = {}, ...inside: Node[]) => {
    const element = page.createElement(name)
    Object.assign(element, set)
    element.append(...inside)
    return element
  }
  const hover = make('div', { className: 'line hover', hidden: true })
  const pick = make('div', { className: 'line pick', hidden: true })
  const note = make('div', { className: 'note', hidden: true, role: 'status' })
  const bar = make('div', { className: 'bar', hidden: true, role: 'toolbar', ariaLabel: 'Edit this part' })
  root.append(hover, pick, bar, note)
  // What is pressed here is none of the page's.
  for (const type of ['click', 'pointerdown', 'mousedown', 'keydown', 'keyup', 'input', 'change'])
    host.addEventListener(type, (event) => event.stopPropagation())
  page.documentElement.append(host)
  host.showPopover()
  let noteTimer: ReturnType<typeof setTimeout> | undefined

  const around = (line: HTMLElement, element: Element | undefined) => {
    line.hidden = !element
    if (!element) return
    const { height, left, top, width } = element.getBoundingClientRect()
    Object.assign(line.style, { left: `${left - 2}px`, top: `${top - 2}px`, width: `${width + 4}px`, height: `${height + 4}px` })
  }
  function field(label: string, value: string, commit: (value: string) => void) {
    const input = make('input', { value })
    input.addEventListener('change', () => commit(input.value))
    return make('label', {}, new Text(label), input)
  }

  return {
    host,
    /** Whether an event is the bar's own, which the page must not hear and the editor not take. */
    isOver: (event: Event) => event.composedPath().includes(host),
    hover: (element: Element | undefined) => around(hover, element),
    pick: (element: Element | undefined, content?: BarContent) => {
      around(pick, element)
      bar.hidden = !element || !content
      if (!element) return
      if (content) {
        const { acts, colours = {}, description, link } = content
        bar.replaceChildren(
          ...acts.map((act) => {
            const button = make('button', { type: 'button', textContent: LABELS[act] })
            button.addEventListener('click', () => services.act(act))
            return button
          }),
        )
        if (link !== undefined) bar.append(field('Link', link, services.setLink))
        if (description !== undefined) {
          const file = make('input', { type: 'file', accept: 'image/*', hidden: true })
          file.addEventListener('change', () => file.files?.[0] && void services.replacePicture(file.files[0]))
          const button = make('button', { type: 'button', textContent: 'Replace…' })
          button.addEventListener('click', () => file.click())
          bar.append(button, file, field('Description', description, services.setDescription))
        }
        for (const [name, colour] of Object.entries(colours)) {
          const button = make('button', { type: 'button', className: 'colour', title: name, ariaLabel: `Colour ${name}` })
          button.style.background = colour
          button.addEventListener('click', () => services.setColour(name))
          bar.append(button)
        }
      }
      // At the right, where it covers the fewest words.
      const place = element.getBoundingClientRect()
      const size = bar.getBoundingClientRect()
      const above = place.top - size.height - GAP
      const top = above >= GAP ? above : Math.min(place.bottom + GAP, innerHeight - size.height - GAP)
      Object.assign(bar.style, {
        left: `${Math.max(GAP, Math.min(place.right, innerWidth - GAP) - size.width)}px`,
        top: `${Math.max(GAP, top)}px`,
      })
    },
    say(text: string, at: { x: number; y: number }) {
      clearTimeout(noteTimer)
      note.textContent = text
      note.hidden = false
      const { width } = note.getBoundingClientRect()
      Object.assign(note.style, {
        left: `${Math.max(GAP, Math.min(at.x, innerWidth - width - GAP))}px`,
        top: `${Math.min(at.y + 16, innerHeight - 40)}px`,
      })
      noteTimer = setTimeout(() => (note.hidden = true), NOTE_MS)
    },
  }
}

import type { EditorAsk } from '../../../src/shared/page-editor/messages.ts'
import { duplicate, neighbourOf, removeElement, setAttribute, swap } from '../../../src/shared/page-editor/order.ts'
import { MAX_EDITABLE_CHARS } from '../../../src/shared/text-edits.ts'
import type { Bar, BarAct, BarServices } from './bar.ts'
import type { EditedPage } from './edited-page.ts'
import { NOT_HERE, type Parts } from './parts.ts'

type ActServices = {
  bar: Bar
  edited: EditedPage
  parts: Parts
  ask: (question: EditorAsk) => Promise<unknown>
  /** The page may not load any files next to it. */
  isAlone: boolean
}
type Attribute = readonly [element: Element | undefined, name: string, value: string | null]

/** The actions of the bar for the selected part. */
export function createActs({ ask, bar, edited, isAlone, parts }: ActServices): BarServices {
  const { screen, source } = edited

  function act(what: BarAct): void {
    const element = parts.picked()
    if (!element) return
    parts.close()
    const entry = edited.isStale() ? undefined : screen.entryOf(element)
    if (!entry) return
    if (what === 'around') return parts.choose(screen.elementOf(parts.parentOf(entry)))
    if (what === 'remove' || what === 'duplicate') {
      const isTaken = edited.takeStep(
        (what === 'remove' ? removeElement : duplicate)(source(), entry),
        what === 'remove' ? undefined : entry.loc.startOffset + 1,
      )
      if (!isTaken) return refuse(element)
      return parts.choose(what === 'remove' ? undefined : element)
    }
    const other = neighbourOf(screen.index(), entry, what === 'up' ? -1 : 1)
    const step = other && swap(source(), entry, other)
    if (!step) return refuse(element)
    const [first, second] = step.edits
    const place = what === 'up' ? first.from : second.from + first.insert.length - (first.to - first.from)
    if (!edited.takeStep(step, place + 1)) return refuse(element)
    return parts.choose(screen.elementOf(screen.index().entries.find(({ loc }) => loc.startTag.startOffset === place)))
  }
  function refuse(element: Element) {
    bar.say(NOT_HERE, element.getBoundingClientRect())
    parts.choose(element)
  }

  /** Changes all these attributes in one undo step. */
  function change(attributes: readonly Attribute[]): void {
    const element = parts.picked()
    const caret = parts.caretPlace()
    const moved = parts.close()
    if (edited.isStale()) return
    const edits = attributes.flatMap(([of, name, value]) => {
      const entry = screen.entryOf(of)
      return entry ? setAttribute(edited.text.text(), entry, name, value) : []
    })
    const changes = edited.change(edits.toSorted((one, other) => one.from - other.from))
    if (edited.isStale()) return
    parts.choose(element)
    // If the person was typing, they continue there.
    if (caret !== undefined && element instanceof HTMLElement) parts.openIn(element, changes?.mapPos(moved(caret)) ?? moved(caret))
  }

  return {
    act,
    leave: () => parts.focus(),
    enter: () => (parts.picked() ? parts.focus() : parts.openFirst()),
    setLink: (address) => change([[parts.link(), 'href', address]]),
    setDescription: (text) => change([[parts.picked(), 'alt', text]]),
    setColour(name) {
      const element = parts.picked()
      // Use the style from the file. The one on screen may have additions while the person types there.
      const written = screen.entryOf(element)?.node.attrs.find((attribute) => attribute.name === 'style')?.value ?? ''
      const others = written.split(';').filter((rule) => rule.trim() && !/^\s*color\s*:/i.test(rule))
      change([[element, 'style', [...others, `${others.length ? ' ' : ''}color: var(--color-${name})`].join(';')]])
    },
    async replacePicture(file) {
      const element = parts.picked()
      const content = new Uint8Array(await file.arrayBuffer()).toBase64()
      const isInPage = isAlone || element?.getAttribute('src')?.startsWith('data:')
      if (isInPage && element && edited.text.text().length + content.length > MAX_EDITABLE_CHARS)
        return bar.say('This image is too large to be part of the page.', element.getBoundingClientRect())
      try {
        const { src } = isInPage
          ? { src: `data:${file.type};base64,${content}` }
          : ((await ask({ ask: 'addPicture', name: file.name, content })) as { src: string })
        // Otherwise the browser would keep showing other sizes and formats of the old picture.
        const others = Array.from(element?.closest('picture')?.querySelectorAll('source') ?? [])
        change([...others.map((other) => [other, 'srcset', null] as const), [element, 'srcset', null], [element, 'src', src]])
      } catch {
        if (element) bar.say('The image couldn’t be saved beside the page.', element.getBoundingClientRect())
      }
    },
  }
}

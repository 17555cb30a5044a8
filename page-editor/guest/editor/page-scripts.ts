import type { PageIndex } from '../../../src/shared/page-editor/page-source.ts'

/** Marks elements that the editor itself has added to the page. */
export const OWN_ATTRIBUTE = 'data-editor-guest'

/** Elements that scripts fill. Elements that come neither from the file nor from the parser count as well. */
const SCRIPTED_SELECTOR = 'canvas, template'

type PageScript = { type: string; text: string }

export const pageScriptsOf = ({ entries }: PageIndex): PageScript[] =>
  entries
    .filter(({ tag }) => tag === 'script')
    .map(({ node }) => ({
      type: node.attrs.find(({ name }) => name === 'type')?.value ?? '',
      text: node.childNodes.map((child) => ('value' in child ? child.value : '')).join(''),
    }))

type Driven = Pick<Element, 'matches' | 'querySelector' | 'querySelectorAll' | 'classList'>

/** Whether the page's scripts control an element, or something in it. `isMade` recognises elements that aren't in any file. */
export function isScriptDriven(
  scripts: readonly PageScript[],
  element: Driven,
  isMade: (element: Driven) => boolean = () => false,
): boolean {
  const counting = scripts.filter(({ type }) => type !== 'application/json')
  if (!counting.length) return false
  const all = [element, ...Array.from(element.querySelectorAll('*'))]
  if (element.matches(SCRIPTED_SELECTOR) || element.querySelector(SCRIPTED_SELECTOR) || all.some(isMade)) return true
  const names = new Set(all.flatMap((each) => Array.from(each.classList)))
  return Array.from(names).some((name) =>
    counting.some(({ text }) => [`.${name}`, `'${name}'`, `"${name}"`].some((form) => text.includes(form))),
  )
}

/** Returns the colours behind names that the page defines, or behind any other colour in square brackets. */
export function resolveColorTokens(page: Document, names: readonly string[]): Record<string, string> {
  const probe = page.createElement('span')
  probe.setAttribute(OWN_ATTRIBUTE, '')
  Object.assign(probe.style, { position: 'absolute', visibility: 'hidden', pointerEvents: 'none' })
  page.body.append(probe)
  const colours = names.map((name) => {
    const bracketed = /^\[(.*)\]$/.exec(name)?.[1]
    probe.style.color = ''
    probe.style.color = bracketed ?? `var(--color-${name})`
    return [name, getComputedStyle(probe).color]
  })
  probe.remove()
  return Object.fromEntries(colours) as Record<string, string>
}

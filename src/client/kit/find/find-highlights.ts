import { foldText, placesIn, type Places } from '@tesselwick/shared/folding.ts'
import { useEffect, useMemo, useRef, useState } from 'react'

/** Elements that render as blocks. A match never extends from one into the next. */
const BLOCK_TAGS: ReadonlySet<string> = new Set(
  'blockquote dd div dl dt figcaption figure h1 h2 h3 h4 h5 h6 hr li ol p pre table tbody td tfoot th thead tr ul'.split(' '),
)
/** Text that is only meant for screen readers, and text that an editor hides. */
const UNSEEN =
  '.katex-mathml, .sr-only, .md-callout-hidden, .milkdown-code-block:has(.preview > *):not(:has(.cm-focused)) > .codemirror-host'
export const MATCH_COLOR = 'rgb(234 179 8 / 0.3)'
export const ACTIVE_MATCH_COLOR = 'rgb(234 179 8 / 0.65)'

/**
 * Returns every match in a container's visible text. A match may span several elements. The ranges are static: live ones
 * would make each change of the page cost as much as there are matches.
 */
export function findRanges(container: Element, query: string): StaticRange[] {
  const nodes: { node: Text; start: number; places?: Places }[] = []
  let searched = ''
  let block: Element | undefined
  const walker = document.createTreeWalker(container, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    if (!node.data || !node.parentElement || !isSeen(node.parentElement)) continue
    const own = blockOf(node, container)
    if (block && own !== block) searched += '\n'
    block = own
    nodes.push({ node, start: searched.length })
    searched += foldText(node.data)
  }
  const wanted = foldText(query)
  const ranges: StaticRange[] = []
  for (let at = wanted ? searched.indexOf(wanted) : -1; at >= 0; at = searched.indexOf(wanted, at + wanted.length)) {
    const [first, last] = [placeOf(at), placeOf(at + wanted.length - 1)]
    if (!first || !last) continue
    first.places ??= placesIn(first.node.data)
    last.places ??= placesIn(last.node.data)
    const startOffset = first.places.startOf(at - first.start)
    const endOffset = last.places.endOf(at + wanted.length - last.start)
    ranges.push(new StaticRange({ startContainer: first.node, startOffset, endContainer: last.node, endOffset }))
  }
  return ranges

  function placeOf(position: number) {
    let [low, high] = [0, nodes.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (nodes[middle].start <= position) low = middle + 1
      else high = middle
    }
    return nodes[low - 1]
  }
}

/**
 * Editable text is always visible. Asking the browser would force it to lay out a long text piece by piece, even the part that is out of
 * sight.
 */
function isSeen(element: Element): boolean {
  if (element.closest(UNSEEN)) return false
  if (element.closest('[contenteditable]')?.getAttribute('contenteditable') === 'true') return true
  return element.checkVisibility({ opacityProperty: true, visibilityProperty: true })
}

/** Returns a live range, which can be measured and follows its text. The text may have become shorter since the match was found. */
export function liveRange({ endContainer, endOffset, startContainer, startOffset }: StaticRange, range = document.createRange()): Range {
  range.setStart(startContainer, Math.min(startOffset, startContainer.textContent?.length ?? 0))
  range.setEnd(endContainer, Math.min(endOffset, endContainer.textContent?.length ?? 0))
  return range
}

function blockOf(node: Text, container: Element): Element {
  let element = node.parentElement
  while (element && element !== container && !BLOCK_TAGS.has(element.localName)) element = element.parentElement
  return element ?? container
}

const NONE: readonly StaticRange[] = []
/** The pause before the next search is this many times as long as the last search took. */
const RESTS = 20
let painterCount = 0

/**
 * Highlights the matches in a container without changing its content, and searches again when the text changes. Returns the matches.
 * `active` is the index of the current one, or a function that finds it.
 */
export function useFindHighlights(
  container: Element | null | undefined,
  query: string,
  active: number | ((match: StaticRange) => boolean) = 0,
): readonly StaticRange[] {
  const [found, setRanges] = useState<readonly StaticRange[]>(NONE)
  const ranges = container && query ? found : NONE
  const names = useRef<{ all: string; active: string }>(undefined)

  useEffect(() => {
    if (!container || !query) return
    let wake = 0
    let rest: ReturnType<typeof setTimeout> | undefined
    let isOwed = false
    const find = () => {
      const began = performance.now()
      setRanges(findRanges(container, query))
      // This way, searching takes only a small part of the time while a long text grows.
      rest = setTimeout(
        () => {
          rest = undefined
          if (isOwed) findSoon()
        },
        (performance.now() - began) * RESTS,
      )
    }
    const findSoon = () => {
      isOwed = rest !== undefined
      if (isOwed) return
      wake ||= requestAnimationFrame(() => {
        wake = 0
        find()
      })
    }
    const observer = new MutationObserver(findSoon)
    observer.observe(container, { characterData: true, childList: true, subtree: true })
    // Text that is fading in counts as hidden at first.
    const onFaded = ({ propertyName }: Event & { propertyName?: string }) => propertyName === 'opacity' && findSoon()
    container.addEventListener('transitionend', onFaded)
    find()
    return () => {
      cancelAnimationFrame(wake)
      clearTimeout(rest)
      observer.disconnect()
      container.removeEventListener('transitionend', onFaded)
    }
  }, [container, query])

  const painted = useRef<Highlight>(undefined)
  useEffect(() => {
    if (!ranges.length) return
    names.current ??= { all: `find-${++painterCount}`, active: `find-${painterCount}-active` }
    const { active: activeName, all } = names.current
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(`::highlight(${all}) { background: ${MATCH_COLOR} } ::highlight(${activeName}) { background: ${ACTIVE_MATCH_COLOR} }`)
    document.adoptedStyleSheets.push(sheet)
    // Add them one by one, since a common letter has more matches than a call may have arguments.
    const matches = new Highlight()
    for (const range of ranges) matches.add(range)
    painted.current = matches
    CSS.highlights.set(all, matches)
    return () => {
      CSS.highlights.delete(all)
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter((other) => other !== sheet)
    }
  }, [ranges])

  const current = useMemo(() => (typeof active === 'number' ? ranges.at(active) : ranges.find(active)), [active, ranges])
  useEffect(() => {
    const [matches, name] = [painted.current, names.current?.active]
    if (!current || !matches || !name) return
    // A step only changes the current match, however many there are.
    matches.delete(current)
    CSS.highlights.set(name, new Highlight(liveRange(current)))
    return () => {
      matches.add(current)
      CSS.highlights.delete(name)
    }
  }, [current])

  return ranges
}

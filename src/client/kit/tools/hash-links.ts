import { useContext, type MouseEvent } from 'react'
import { AppZoomContext } from '../hooks/use-app-zoom-style.ts'
import { scrollingAncestorOf } from '../hooks/use-near-viewport.ts'
import { useReleaseAutoScroll } from './transcript-scroll.ts'
import { focusQuietly } from '../keyboard-focus/focus-quietly.ts'

/** Returns the click handler for links to a place in the same text. */
export function useHashLinkScroll(): (event: MouseEvent<HTMLAnchorElement>) => void {
  const zoom = useContext(AppZoomContext)
  const releaseAutoScroll = useReleaseAutoScroll()
  return (event) => {
    event.preventDefault()
    const link = event.currentTarget
    const fragment = link.getAttribute('href')
    if (!fragment?.startsWith('#')) return
    // Search the link's own text first, because several replies in a transcript may use the same footnote numbers.
    const places = [link.closest('[data-prose]'), scrollingAncestorOf(link) ?? document]
    const target = places.reduce<Element | undefined>(
      (found, place) => found ?? (place ? findFragmentTarget(place, fragment) : undefined),
      undefined,
    )
    if (!target) return
    flashJumpTarget(target)
    moveKeyboard(target)
    releaseAutoScroll()
    const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth'
    const scroller = scrollingAncestorOf(target)
    if (!scroller) return target.scrollIntoView({ behavior, block: 'start' })
    // Boxes are measured on the screen, offsets count in the zoomed layout's own pixels.
    const distance = (target.getBoundingClientRect().top - scroller.getBoundingClientRect().top) / zoom
    scroller.scrollTo({ behavior, top: scroller.scrollTop + distance })
  }
}

/** The element that a fragment refers to. It is found by its id, which the sanitizer may have prefixed, or as a heading by its text. */
export function findFragmentTarget(place: ParentNode, fragment: string): Element | undefined {
  let name = fragment.slice(1)
  try {
    name = decodeURIComponent(name)
  } catch {
    // The fragment contains a plain "%", probably because it was written by hand. Use it as it is.
  }
  if (!name) return undefined
  for (const id of [name, `user-content-${name}`]) {
    const found = place.querySelector(`[id="${CSS.escape(id)}"]`)
    if (found) return found
  }
  const seen = new Map<string, number>()
  return Array.from(place.querySelectorAll('h1, h2, h3, h4, h5, h6')).find((heading) => {
    const slug = slugOf(heading.textContent)
    const count = seen.get(slug) ?? 0
    seen.set(slug, count + 1)
    return (count ? `${slug}-${count}` : slug) === name.toLowerCase()
  })
}

/** The name of a heading in links, as Markdown files on the web write it. */
const slugOf = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\p{M}\s_-]/gu, '')
    .replace(/\s/g, '-')

/** Focuses the target, so that the next Tab continues from there as after a normal link. */
function moveKeyboard(target: Element): void {
  if (!(target instanceof HTMLElement)) return
  if (target.tabIndex < 0) target.tabIndex = -1
  focusQuietly(target)
}

const FLASH = 'jump-flash'

/**
 * Highlights an element for a moment, so that the reader notices where a jump has ended. It doesn't change the element, which may belong to
 * an editor.
 */
export function flashJumpTarget(element: Element): void {
  for (const flash of element.getAnimations()) if (flash.id === FLASH) flash.cancel()
  element.animate([{ backgroundColor: 'var(--brand-soft)', offset: 0 }], {
    duration: 1600,
    easing: 'cubic-bezier(0.5, 0, 0.2, 1)',
    id: FLASH,
  })
}

import type { PointerAct } from './act-of.ts'

/** The object that the page holds once an action has been shown there. */
type PagePointer = { apply(act: PointerAct): void }

/**
 * Draws the agent's pointer in a page, isolated from its scripts. Injected as text, so it can't use anything outside itself. The pointer
 * takes no clicks and is invisible to code that reads the page.
 */
export function pagePointer(): PagePointer {
  const PETROL = 'oklch(0.45 0.077 212)'
  const host = document.createElement('div')
  host.setAttribute('aria-hidden', 'true')
  host.style.cssText =
    'all:initial;position:fixed;inset:0;pointer-events:none;z-index:2147483647;contain:strict;opacity:0;transition:opacity .2s'
  const root = host.attachShadow({ mode: 'closed' })
  const arrow = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  arrow.setAttribute('viewBox', '0 0 20 22')
  arrow.style.cssText = `position:absolute;left:0;top:0;width:24px;height:26px;filter:drop-shadow(0 1px 2px rgb(0 0 0/.3));transition:transform .18s cubic-bezier(.3,.7,.3,1)`
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path')
  path.setAttribute('d', 'M2 2l5.5 16 2.8-6.6L17 8.6z')
  path.style.cssText = `fill:${PETROL};stroke:#fff;stroke-width:1.6;stroke-linejoin:round`
  arrow.append(path)
  root.append(arrow)

  let place = { x: innerWidth / 2, y: innerHeight / 2 }
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
  if (isCalm) arrow.style.transition = 'none'
  function goTo(x: number, y: number) {
    place = { x, y }
    // The arrow's tip isn't at the corner of its picture.
    arrow.style.transform = `translate(${x - 2}px, ${y - 2}px)`
  }
  function ring() {
    const circle = document.createElement('div')
    circle.style.cssText = `position:absolute;left:${place.x - 14}px;top:${place.y - 14}px;width:28px;height:28px;box-sizing:border-box;border:2px solid ${PETROL};border-radius:50%;box-shadow:0 0 0 1px #fff`
    root.prepend(circle)
    const grow = [
      { transform: `scale(${isCalm ? 1 : 0.3})`, opacity: 1 },
      { transform: 'scale(1)', opacity: 0 },
    ]
    circle.animate(grow, 450).onfinish = () => circle.remove()
  }
  goTo(place.x, place.y)

  return {
    apply(act) {
      if (act.kind === 'hide' || act.kind === 'unhide') {
        host.style.visibility = act.kind === 'hide' ? 'hidden' : 'visible'
        return
      }
      if (act.kind === 'leave') {
        host.style.opacity = '0'
        setTimeout(() => host.style.opacity === '0' && host.remove(), 250)
        return
      }
      if (!host.isConnected) {
        document.documentElement.append(host)
        host.getBoundingClientRect() // Forces a layout. Without it, the pointer wouldn't fade in.
      }
      host.style.opacity = '1'
      if ('x' in act && act.x !== undefined && act.y !== undefined) goTo(act.x, act.y)
      if (act.kind === 'press') ring()
    },
  }
}

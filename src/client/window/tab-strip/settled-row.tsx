import { Component, type ReactNode, type RefObject } from 'react'
import { tabsIn } from './standing.ts'
import { scaleOf } from '../../kit/tools/scale-of.ts'

const SETTLE = { id: 'settle', duration: 200, easing: 'cubic-bezier(0.2, 0.8, 0.2, 1)' }

type Places = ReadonlyMap<string, number>

/** The positions at which the row's tabs are currently painted, including any shifts. */
const placesOf = (row: HTMLElement): Places =>
  new Map(tabsIn(row).map((tab) => [tab.dataset.tabKey ?? '', tab.getBoundingClientRect().left]))

/** Animates each tab of a row from its painted position to its real one. New tabs fade in. A held tab stays where it is. */
export function settleTabs(row: HTMLElement, before: Places = placesOf(row)): void {
  const tabs = tabsIn(row).filter((tab) => tab.dataset.held === undefined)
  for (const tab of tabs) {
    tab.style.removeProperty('transform')
    tab.style.removeProperty('transition')
    for (const running of tab.getAnimations()) if (running.id === SETTLE.id) running.cancel()
  }
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
  const zoom = scaleOf(row)
  // Read all positions before starting any animation.
  const now = tabs.map((tab) => tab.getBoundingClientRect().left)
  tabs.forEach((tab, index) => {
    const was = before.get(tab.dataset.tabKey ?? '')
    if (was === undefined) tab.animate([{ opacity: 0 }, { opacity: 1 }], { ...SETTLE, duration: 150 })
    else if (Math.abs(was - now[index]) >= 1)
      tab.animate([{ transform: `translateX(${(was - now[index]) / zoom}px)` }, { transform: 'none' }], SETTLE)
  })
}

type Props = {
  /** The keys of the row's tabs, in order, and that of the held one. Tabs slide only when this changes, not when a name gets longer. */
  keys: string
  row: RefObject<HTMLElement | null>
  children: ReactNode
}

/**
 * Slides the tabs of a row to their new places when one is added, removed or moved. It is a class, because only a class component is told
 * of a change before it is drawn.
 */
export class SettledRow extends Component<Props> {
  override getSnapshotBeforeUpdate({ keys }: Props): Places | null {
    const row = this.props.row.current
    return row && keys !== this.props.keys ? placesOf(row) : null
  }
  override componentDidUpdate(_props: Props, _state: unknown, before: Places | null): void {
    const row = this.props.row.current
    if (before && row) settleTabs(row, before)
  }
  override render(): ReactNode {
    return this.props.children
  }
}

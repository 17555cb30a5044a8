import { Component, type ReactNode, type RefObject } from 'react'
import { tabsIn, zoomOf } from './standing.ts'

/** How a tab goes to its place. */
const SETTLE = { id: 'settle', duration: 200, easing: 'cubic-bezier(0.2, 0.8, 0.2, 1)' }

type Places = ReadonlyMap<string, number>

/** Where the row's tabs are painted now, moved aside or not. */
const placesOf = (row: HTMLElement): Places =>
  new Map(tabsIn(row).map((tab) => [tab.dataset.tabKey ?? '', tab.getBoundingClientRect().left]))

/** Lets every tab of a row go home from where it was painted; new ones fade in. One that is held at a place stays there. */
export function settleTabs(row: HTMLElement, before: Places = placesOf(row)): void {
  const tabs = tabsIn(row).filter((tab) => tab.dataset.held === undefined)
  for (const tab of tabs) {
    tab.style.removeProperty('transform')
    tab.style.removeProperty('transition')
    for (const running of tab.getAnimations()) if (running.id === SETTLE.id) running.cancel()
  }
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
  const zoom = zoomOf(row)
  // All is read before anything is set in motion.
  const now = tabs.map((tab) => tab.getBoundingClientRect().left)
  tabs.forEach((tab, index) => {
    const was = before.get(tab.dataset.tabKey ?? '')
    if (was === undefined) tab.animate([{ opacity: 0 }, { opacity: 1 }], { ...SETTLE, duration: 150 })
    else if (Math.abs(was - now[index]) >= 1)
      tab.animate([{ transform: `translateX(${(was - now[index]) / zoom}px)` }, { transform: 'none' }], SETTLE)
  })
}

type Props = {
  /** The row's tabs in order. Tabs only slide when these change, not when a name grows. */
  keys: string
  row: RefObject<HTMLElement | null>
  children: ReactNode
}

/** Slides the tabs of a row to their new places when one comes, goes or changes places. Only a class hears of a change before it is drawn. */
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

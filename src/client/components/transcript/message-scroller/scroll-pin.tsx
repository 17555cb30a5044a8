import { Component, type RefObject } from 'react'
import { useScrollOwner } from './message-scroller.tsx'
import type { ScrollOwner } from './scroll-owner.ts'

type ScrollPinProps = { target: RefObject<Element | null>; hold: boolean }

/** Holds a row where it stands on screen, for as long as `hold` says, while rows above it change their height. */
export const ScrollPin = (props: ScrollPinProps) => <Pin {...props} owner={useScrollOwner()} />

type PinProps = ScrollPinProps & { owner: ScrollOwner }

/** A class: nothing else in React is asked between what the page was and what it becomes. */
class Pin extends Component<PinProps> {
  private held: Element | undefined
  private isMounted = false

  override componentDidMount() {
    this.isMounted = true
    // Rows that are mounted together with the pin are in their places by then.
    queueMicrotask(() => {
      if (this.isMounted && this.props.hold && !this.held) this.hold()
    })
  }

  override getSnapshotBeforeUpdate(before: PinProps): number | null {
    const { hold, owner, target } = this.props
    return hold && !before.hold && target.current ? (owner.screenTopOf(target.current) ?? null) : null
  }

  override componentDidUpdate(before: PinProps, _: unknown, screenTop: number | null) {
    if (this.props.hold === before.hold) return
    if (this.props.hold) this.hold(screenTop ?? undefined)
    else this.release()
  }

  override componentWillUnmount() {
    this.isMounted = false
    this.release()
  }

  private hold(screenTop?: number) {
    const element = this.props.target.current
    if (!element) return
    this.held = element
    this.props.owner.holdPin(element, screenTop)
  }

  private release() {
    if (this.held) this.props.owner.releasePin(this.held)
    this.held = undefined
  }

  override render() {
    return null
  }
}

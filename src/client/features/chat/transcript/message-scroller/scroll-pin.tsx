import { Component, type RefObject } from 'react'
import { useScrollOwner } from './message-scroller.tsx'
import type { ScrollOwner } from './scroll-owner.ts'

type ScrollPinProps = { target: RefObject<Element | null>; hold: boolean }

/** Keeps a row in its place on screen while `hold` is true and rows above it change their height. */
export const ScrollPin = (props: ScrollPinProps) => <Pin {...props} owner={useScrollOwner()} />

type PinProps = ScrollPinProps & { owner: ScrollOwner }

/** A class component, because only `getSnapshotBeforeUpdate` runs between React's render and its changes to the page. */
class Pin extends Component<PinProps> {
  private held: Element | undefined
  private isMounted = false

  override componentDidMount() {
    this.isMounted = true
    // By then, the rows that are mounted together with the pin are in place.
    queueMicrotask(() => {
      if (this.isMounted && this.props.hold && !this.held) this.hold()
    })
  }

  override getSnapshotBeforeUpdate(): number | null {
    const { hold, owner, target } = this.props
    return hold && !this.held && target.current ? (owner.screenTopOf(target.current) ?? null) : null
  }

  override componentDidUpdate(_before: PinProps, _state: unknown, screenTop: number | null) {
    if (!this.props.hold) this.release()
    // The row may be drawn only some time after the hold began.
    else if (!this.held) this.hold(screenTop ?? undefined)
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

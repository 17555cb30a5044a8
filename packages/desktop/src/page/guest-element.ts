import { GUEST_ADDRESS } from './guest-address.ts'

export type GuestElement = {
  /** Put it into the page to make the guest, take it out to end it. Moving it loads it again. */
  element: HTMLElement
  back(): void
  forward(): void
  reload(): void
  stop(): void
  setZoom(factor: number): void
  /** Stops the guest's sound without telling its page. */
  mute(isMuted: boolean): void
}

type ControlledFrame = HTMLElement & {
  partition: string
  src: string
  back(): Promise<boolean>
  forward(): Promise<boolean>
  reload(): void
  stop(): void
  setZoom(factor: number): Promise<void>
  setAudioMuted(isMuted: boolean): void
}

export type GuestElementOptions = {
  id: string
  /** `persist:<name>` keeps its cookies beyond this run. */
  partition: string
  /** The request of the event "opens" that this page answers. It has the partition of the page that asked. */
  opened?: string
}

/**
 * A page of the web inside this window. The main process claims it under the same id and loads its first address; until then
 * nothing loads in it.
 */
export function createGuestElement({ id, partition }: GuestElementOptions): GuestElement {
  const frame = document.createElement('controlledframe') as ControlledFrame
  frame.dataset.guest = id
  frame.partition = partition
  frame.src = GUEST_ADDRESS + encodeURIComponent(id)
  return {
    element: frame,
    back: () => void frame.back(),
    forward: () => void frame.forward(),
    reload: () => frame.reload(),
    stop: () => frame.stop(),
    setZoom: (factor) => void frame.setZoom(factor),
    mute: (isMuted) => frame.setAudioMuted(isMuted),
  }
}

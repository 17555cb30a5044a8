import type { PointerEvent } from 'react'

/** Names an element in a tooltip only while its truncated text is cut off, since the tooltip would otherwise repeat what stands there. */
export const titleIfCut = (name: string) => ({
  onPointerEnter({ currentTarget }: PointerEvent<HTMLElement>) {
    const text = currentTarget.querySelector('.truncate') ?? currentTarget
    currentTarget.title = text.scrollWidth > text.clientWidth ? name : ''
  },
})

import { scrollIndexIntoView } from '../../../../../common/files/listing/virtual-window.ts'

type Span = { start: number; size: number; horizontal?: boolean }

/** Scrolls as little as needed to show a part of the scrolled content. */
export const revealSpan = (viewport: HTMLElement | null, { horizontal, size, start }: Span): void =>
  scrollIndexIntoView({ horizontal, index: 1, itemSize: size, itemStride: start, viewport })

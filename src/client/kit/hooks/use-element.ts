import { startTransition, useState } from 'react'

/**
 * An element that the caller renders, for others that measure it later. It is set in a transition. A plain state would render everything a
 * second time before the first picture.
 */
export function useElement(): [element: HTMLElement | null, ref: (element: HTMLElement | null) => void] {
  const [element, setElement] = useState<HTMLElement | null>(null)
  const [ref] = useState(() => (next: HTMLElement | null) => startTransition(() => setElement(next)))
  return [element, ref]
}

import { startTransition, useState } from 'react'

/**
 * An element that the caller draws, for what takes its measure from it later. Told as a plain state, it would have everything drawn a
 * second time before the first picture.
 */
export function useElement(): [element: HTMLElement | null, ref: (element: HTMLElement | null) => void] {
  const [element, setElement] = useState<HTMLElement | null>(null)
  const [ref] = useState(() => (next: HTMLElement | null) => startTransition(() => setElement(next)))
  return [element, ref]
}

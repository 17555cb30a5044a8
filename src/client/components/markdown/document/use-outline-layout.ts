import { useEffect, useState } from 'react'

const UNKNOWN = { height: 0, scrollbarWidth: 0, width: 0 }

/** The room for an outline, in the layout's own pixels. The width is the row's: the outline's column takes none of it away. */
export function useOutlineLayout(scroller: HTMLElement, row: HTMLElement): Readonly<typeof UNKNOWN> {
  const [layout, setLayout] = useState(UNKNOWN)
  useEffect(() => {
    const observer = new ResizeObserver(() => {
      const { clientHeight: height, clientWidth, offsetWidth } = scroller
      const next = { height, scrollbarWidth: offsetWidth - clientWidth, width: row.offsetWidth }
      setLayout((shown) =>
        shown.height === next.height && shown.scrollbarWidth === next.scrollbarWidth && shown.width === next.width ? shown : next,
      )
    })
    for (const element of [scroller, row]) observer.observe(element)
    return () => observer.disconnect()
  }, [row, scroller])
  return layout
}

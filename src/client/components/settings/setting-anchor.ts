import { useEffect } from 'react'
import { flashJumpTarget } from '../markdown/hash-links.ts'

/** The attribute by which links and searches find a row of Settings, to be spread onto the row's outermost element. */
export const settingAnchor = (id: string) => ({ 'data-setting': id })

/** Rows that are drawn from data come a moment after their page, and a long list later on a busy computer. */
const FLASH_WAIT_MS = 10_000

/** Brings the row that a jump names into view and lights it, as soon as it is there. Each new jump lights it again. */
export function useFlashSetting(content: HTMLElement | null, jump: { mark: string } | undefined): void {
  useEffect(() => {
    if (!content || !jump?.mark) return undefined
    const began = performance.now()
    let frame = 0
    const look = () => {
      const row = content.querySelector(`[data-setting="${CSS.escape(jump.mark)}"]`)
      if (row) {
        const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth'
        row.scrollIntoView({ behavior, block: 'center' })
        flashJumpTarget(row)
      } else if (performance.now() - began < FLASH_WAIT_MS) frame = requestAnimationFrame(look)
    }
    look()
    return () => cancelAnimationFrame(frame)
  }, [content, jump])
}

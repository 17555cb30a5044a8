import { useEffect } from 'react'
import { flashJumpTarget } from '../markdown/hash-links.ts'

/** The attribute by which links and searches find a row of Settings, to be spread onto the row's outermost element. */
export const settingAnchor = (id: string) => ({ 'data-setting': id })

/** Rows that are drawn from data come a moment after their page, and a long list later on a busy computer. */
const FLASH_WAIT_MS = 10_000

export type SettingJump = {
  mark: string
  /** Whoever came by the keyboard goes on in the row. */
  takesKeyboard?: boolean
}

/** Brings the row that a jump names into view and lights it, as soon as it is there. Each new jump lights it again. */
export function useFlashSetting(content: HTMLElement | null, jump: SettingJump | undefined): void {
  useEffect(() => {
    if (!content || !jump?.mark) return undefined
    const began = performance.now()
    let frame = 0
    const look = () => {
      const row = content.querySelector<HTMLElement>(`[data-setting="${CSS.escape(jump.mark)}"]`)
      if (row) {
        const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth'
        row.scrollIntoView({ behavior, block: 'center' })
        flashJumpTarget(row)
        // A row may have opened a form, which has the keyboard already.
        if (jump.takesKeyboard && !content.contains(document.activeElement)) firstControl(row)?.focus({ preventScroll: true })
      } else if (performance.now() - began < FLASH_WAIT_MS) frame = requestAnimationFrame(look)
    }
    look()
    return () => cancelAnimationFrame(frame)
  }, [content, jump])
}

const CONTROL = ':is(button, input, [tabindex="0"]):not(:disabled, [tabindex="-1"])'
const firstControl = (row: HTMLElement) => (row.matches(CONTROL) ? row : row.querySelector<HTMLElement>(CONTROL))

import { useEffect } from 'react'
import { flashJumpTarget } from '../../kit/tools/hash-links.ts'
import { isTypingTarget } from '../../kit/tools/is-typing-target.ts'
import { guardQuestion } from '../../kit/tools/question-guard.ts'

/** The attribute by which links and searches find a row of Settings, to be spread onto the row's outermost element. */
export const settingAnchor = (id: string) => ({ 'data-setting': id })

/** How long to wait for the row. Rows with data appear a moment after their page, and long lists take longer on a busy computer. */
const FLASH_WAIT_MS = 10_000

export type SettingJump = {
  mark: string
  /** Set if the person used the keyboard, so that the focus moves to the row. */
  takesKeyboard?: boolean
}

/** Scrolls to the row that a link names and highlights it, as soon as the row exists. Each new link highlights it again. */
export function useFlashSetting(content: HTMLElement | null, jump: SettingJump | undefined): void {
  useEffect(() => {
    if (!content || !jump?.mark) return undefined
    const began = performance.now()
    let frame = 0
    let release: (() => void) | undefined
    const look = () => {
      const row = content.querySelector<HTMLElement>(`[data-setting="${CSS.escape(jump.mark)}"]`)
      if (row) {
        const behavior = matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth'
        row.scrollIntoView({ behavior, block: 'center' })
        flashJumpTarget(row)
        // The row may have opened a form that already has the focus.
        if (!jump.takesKeyboard || content.contains(document.activeElement)) return
        const control = firstControl(row)
        control?.focus({ preventScroll: true })
        // Whoever types on hasn't seen what a space would switch.
        if (!isTypingTarget(control)) release = guardQuestion(row)
      } else if (performance.now() - began < FLASH_WAIT_MS) frame = requestAnimationFrame(look)
    }
    look()
    return () => {
      cancelAnimationFrame(frame)
      release?.()
    }
  }, [content, jump])
}

const CONTROL = ':is(button, input, [tabindex="0"]):not(:disabled, [tabindex="-1"])'
const firstControl = (row: HTMLElement) => (row.matches(CONTROL) ? row : row.querySelector<HTMLElement>(CONTROL))

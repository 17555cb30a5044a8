import { useCallback, useEffect, useState } from 'react'

/** How long the content stays if no panel reports that its closing animation has ended. */
const EXIT_FALLBACK_MS = 1000

/**
 * For a modal that is open while `slot` has a value. Keeps returning that value until the closing animation has ended, so that the panel
 * doesn't become empty before it disappears. `openKey` grows with each opening: use it as the content's key to start fresh.
 */
export function useDeferredModalState<Value>(slot: Value | null | undefined): {
  content: Value | undefined
  onExitComplete: () => void
  openKey: number
} {
  const isOpen = slot !== null && slot !== undefined
  const [last, setLast] = useState<{ value: Value | undefined }>({ value: slot ?? undefined })
  const [isShown, setShown] = useState(isOpen)
  const [wasOpen, setWasOpen] = useState(isOpen)
  const [openKey, setOpenKey] = useState(0)

  if (isOpen && !Object.is(slot, last.value)) setLast({ value: slot })
  if (isOpen && !isShown) setShown(true)
  if (isOpen !== wasOpen) {
    setWasOpen(isOpen)
    if (isOpen) setOpenKey(openKey + 1)
  }

  useEffect(() => {
    if (isOpen) return undefined
    const timer = setTimeout(() => setShown(false), EXIT_FALLBACK_MS)
    return () => clearTimeout(timer)
  }, [isOpen])
  const onExitComplete = useCallback(() => setShown(false), [])

  return { content: isShown ? last.value : undefined, onExitComplete, openKey }
}

import { useCallback, useEffect, useState } from 'react'

/** The longest time that content outlives its slot when no panel says that its closing animation has ended. */
const EXIT_FALLBACK_MS = 1000

/**
 * For a modal that is open while a slot holds a value: keeps giving that value until the closing animation has ended, so that the
 * panel does not go empty before it is gone. `openKey` grows with each opening; content keyed by it starts fresh.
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

import { useEffect, useEffectEvent } from 'react'

/**
 * Closes a floating surface when the window loses the focus. A press inside a web page takes the focus away without any event in the
 * window's own page, so it wouldn't close the surface otherwise.
 */
export function useCloseOnWindowBlur(isOpen: boolean, close: () => void): void {
  const onBlur = useEffectEvent(close)
  useEffect(() => {
    if (!isOpen) return undefined
    const listener = () => onBlur()
    window.addEventListener('blur', listener)
    return () => window.removeEventListener('blur', listener)
  }, [isOpen])
}

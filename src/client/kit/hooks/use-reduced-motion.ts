import { useSyncExternalStore } from 'react'

const wish = () => matchMedia('(prefers-reduced-motion: reduce)')

function subscribe(onChange: () => void) {
  const query = wish()
  query.addEventListener('change', onChange)
  return () => query.removeEventListener('change', onChange)
}

/** Whether the person prefers less motion. Follows changes of that setting. */
export const useReducedMotion = (): boolean => useSyncExternalStore(subscribe, () => wish().matches)

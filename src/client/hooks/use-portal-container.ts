import { createContext, useContext } from 'react'

/** Where the window's floating surfaces are drawn, when that is not the page's body. */
const PortalContainerContext = createContext<HTMLElement | null>(null)

export function usePortalContainer(container?: HTMLElement | null): HTMLElement {
  const provided = useContext(PortalContainerContext)
  return container ?? provided ?? document.body
}

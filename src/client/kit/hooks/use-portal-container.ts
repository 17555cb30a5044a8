import { createContext, useContext } from 'react'

/** The container of the window's floating surfaces, if it isn't the page's body. */
const PortalContainerContext = createContext<HTMLElement | null>(null)

export function usePortalContainer(container?: HTMLElement | null): HTMLElement {
  const provided = useContext(PortalContainerContext)
  return container ?? provided ?? document.body
}

import { createContext, useContext, type MouseEvent } from 'react'

/** What a row, a card or a link opens. */
export type OpenTarget =
  | { kind: 'page'; url: string }
  /** A place inside the app, by its address in the window. */
  | { kind: 'screen'; href: string }
  /** A file or folder as it was named, and the chat that named it. */
  | { kind: 'path'; path: string; chatId?: string }
export type OpenTargetOptions = { addReferral?: boolean }

/** What a gesture is read from: a click, or the key press that stands for one. */
export type OpenEvent = Pick<MouseEvent, 'altKey' | 'ctrlKey' | 'metaKey' | 'preventDefault' | 'shiftKey'>

/** The clicks that everything openable answers. */
export type OpenGestures = {
  onClick: (event: OpenEvent) => void
  onAuxClick: (event: MouseEvent) => void
  onContextMenu: (event: MouseEvent) => void
}
export type GesturesFor = (target: OpenTarget, options?: OpenTargetOptions) => OpenGestures

/** The surface that holds what is clicked says where things open. Outside one a link never takes the window elsewhere. */
export const OpenGesturesContext = createContext<GesturesFor>(() => ({
  onClick: (event) => event.preventDefault(),
  onAuxClick: (event) => event.preventDefault(),
  onContextMenu() {},
}))

export const useOpenGestures: GesturesFor = (target, options) => useContext(OpenGesturesContext)(target, options)

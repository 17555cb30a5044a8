/** The pages for those who build the app: every piece of the interface in every state, side by side. */
export type DebugPage = {
  id: string
  label: string
  /** Its address, without a slash at the end. */
  to: string
  group: (typeof debugGroups)[number]['id']
  /** One line about it. */
  line: string
  /** What its card in the index shows. */
  picture: 'states' | 'chat' | 'controls' | 'layers' | 'letters' | 'cards' | 'icons'
  states?: readonly DebugPageState[]
  tabs?: readonly { id: string; label: string }[]
}
export type DebugPageState = {
  id: string
  label: string
  /** The tab that it is drawn under. */
  tab?: string
}

export const debugGroups = [
  { id: 'state', label: 'Try a state' },
  { id: 'chat', label: 'Chat' },
  { id: 'look', label: 'Look and feel' },
] as const

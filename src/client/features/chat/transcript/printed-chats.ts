/** A chat's name, and as HTML what is selected of it, or else all of it. */
export type PrintedChat = { name: string; html: string }
type Read = () => Promise<PrintedChat>

/** Functions that read each visible chat, by the element that contains its transcript. */
const chats = new Map<Element, Read>()

export function registerPrintedChat(transcript: Element, read: Read): () => void {
  chats.set(transcript, read)
  return () => void chats.delete(transcript)
}

/** The chat within an element, and whether something in it is selected. Undefined if there is none. */
export function printedChatIn(root: Element): { isSelected: boolean; read: Read } | undefined {
  const found = Array.from(chats).find(([transcript]) => root.contains(transcript))
  if (!found) return undefined
  const [transcript, read] = found
  const selection = getSelection()
  return { isSelected: selection?.isCollapsed === false && transcript.contains(selection.anchorNode), read }
}

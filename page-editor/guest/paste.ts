/** Page to main process: the page wants to read the clipboard. */
type PageAsk = { id: number }
/** Main process to page: what was copied, in base64 by type. Without it, the page may not read it. */
export type PagePasted = { id: number; content?: Record<string, string> }
type PasteChannel = { send(ask: PageAsk): void; onMessage(listener: (pasted: unknown) => void): void }

/** Runs in every frame of a page, in the same JavaScript world as the page's scripts. */
export const pasteScript = (): string => pasteByApp.toString()

/**
 * Has the app read the clipboard for the page, once the person allows it. A frame may only ask for it after a press in it, and a frame of
 * another site only if the page around it agrees. It is sent to the page as text, so it may use nothing from outside itself.
 */
function pasteByApp(channel: PasteChannel) {
  const { apply, getOwnPropertyDescriptor } = Reflect
  const { userActivation } = navigator
  const isActive = getOwnPropertyDescriptor(UserActivation.prototype, 'isActive')?.get
  const { featurePolicy } = document as { featurePolicy?: { allowsFeature(name: string): boolean } }
  // Insecure pages have no clipboard.
  const clipboard = globalThis.Clipboard?.prototype
  if (!clipboard || !isActive || !featurePolicy?.allowsFeature('clipboard-read')) return

  const waiting = new Map<number, (content: PagePasted['content']) => void>()
  let lastId = 0
  channel.onMessage((value) => {
    const { id, content } = value as PagePasted
    waiting.get(id)?.(content)
    waiting.delete(id)
  })
  async function paste(): Promise<Blob[]> {
    const isPressed = apply(isActive!, userActivation, []) as boolean
    const content =
      isPressed &&
      (await new Promise<PagePasted['content']>((resolve) => {
        waiting.set(++lastId, resolve)
        channel.send({ id: lastId })
      }))
    if (!content) throw new DOMException('Read permission denied.', 'NotAllowedError')
    return Object.entries(content).map(([type, data]) => new Blob([Uint8Array.fromBase64(data)], { type }))
  }
  clipboard.readText = async function readText() {
    const text = (await paste()).find(({ type }) => type === 'text/plain')
    return text ? text.text() : ''
  }
  clipboard.read = async function read() {
    const blobs = await paste()
    return blobs.length ? [new ClipboardItem(Object.fromEntries(blobs.map((blob) => [blob.type, blob])))] : []
  }
}

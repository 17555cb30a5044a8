/** Page to main process: what the page copies, in base64 by type. */
type PageCopy = { id: number; content: Record<string, string> }
/** Main process to page. */
export type PageCopied = { id: number; isCopied: boolean }
type CopyChannel = { send(copy: PageCopy): void; onMessage(listener: (copied: unknown) => void): void }

/** Runs in every frame of a page, in the same JavaScript world as the page's scripts. */
export const copyScript = (): string => copyByApp.toString()

/**
 * Has the app write to the clipboard for the page. A frame may only ask for it after a press in it, and a frame of another site only if the
 * page around it agrees. The page could change every global but those that decide this. With the others, it only changes what it copies
 * itself. It is sent to the page as text, so it may use nothing from outside itself.
 */
function copyByApp(channel: CopyChannel) {
  const { apply, getOwnPropertyDescriptor } = Reflect
  const { userActivation } = navigator
  const isActive = getOwnPropertyDescriptor(UserActivation.prototype, 'isActive')?.get
  const { featurePolicy } = document as { featurePolicy?: { allowsFeature(name: string): boolean } }
  // Insecure pages have no clipboard.
  const clipboard = globalThis.Clipboard?.prototype
  if (!clipboard || !isActive || !featurePolicy?.allowsFeature('clipboard-write')) return
  // oxlint-disable-next-line typescript/unbound-method -- It is called for its own object.
  const { write } = clipboard

  const waiting = new Map<number, (isCopied: boolean) => void>()
  let lastId = 0
  channel.onMessage((value) => {
    const { id, isCopied } = value as PageCopied
    waiting.get(id)?.(isCopied)
    waiting.delete(id)
  })
  async function copy(item: ClipboardItem) {
    // As in the browser, the press counts when the copying begins. A large picture, or a busy computer, may take longer than that.
    const isPressed = apply(isActive!, userActivation, []) as boolean
    const content: PageCopy['content'] = {}
    for (const type of item.types) content[type] = new Uint8Array(await (await item.getType(type)).arrayBuffer()).toBase64()
    const isCopied =
      isPressed &&
      (await new Promise<boolean>((resolve) => {
        waiting.set(++lastId, resolve)
        channel.send({ id: lastId, content })
      }))
    if (!isCopied) throw new DOMException('Write permission denied.', 'NotAllowedError')
  }
  clipboard.writeText = function writeText(text: string) {
    return copy(new ClipboardItem({ 'text/plain': `${text}` }))
  }
  clipboard.write = function (this: Clipboard, items: ClipboardItem[]) {
    // The browser says what is wrong with anything else.
    return items?.length === 1 ? copy(items[0]) : (apply(write, this, [items]) as Promise<void>)
  }
}

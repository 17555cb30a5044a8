import { createElement, useContext, useMemo, type ReactNode } from 'react'
import { OpenGesturesContext, type GesturesFor, type OpenTarget, type OpenTargetOptions } from '../../components/links/open-gestures.ts'
import { toast } from '../../components/ui/toast/index.ts'
import { WindowContext } from '../../components/window/context.ts'
import { rpcClient } from '../../rpc/client.ts'
import { copiedValue } from './copied-value.ts'
import { type Destination, destinationsOf } from './destinations.ts'
import { hostPathOf } from './host-path.ts'
import { gesturesOf, type TargetGestures } from './gestures.ts'
import { openExternalLink } from './open-outside.ts'

const copy = (target: OpenTarget, named: string) =>
  void copiedValue(target, named, hostPathOf)
    .then(async (text) => navigator.clipboard.writeText(text))
    .catch((cause: unknown) => toast.error('Couldn’t copy this', { cause }))

const reveal = (path: string, chatId?: string) =>
  void hostPathOf(path, chatId)
    .then(async (filepath) => {
      if (filepath === null) toast(`Nothing at “${path}”`)
      else await rpcClient.utils.showFileInFolder.call({ filepath })
    })
    .catch((cause: unknown) => toast.error('Couldn’t show this file', { cause }))

const raiseMenu = (destinations: readonly Destination[]) =>
  void showOpenMenu(destinations).catch((cause: unknown) => toast.error('Couldn’t show the menu', { cause }))

/** The ways to open a target from where the caller is drawn. */
export function useDestinationsFor(): (target: OpenTarget, options?: OpenTargetOptions) => Destination[] {
  const window = useContext(WindowContext)
  return useMemo(() => {
    return (target, options) => destinationsOf(target, options, { copy, openOutside: openExternalLink, reveal, window })
  }, [window])
}

/** For lists whose rows each open something of their own. */
export function useGesturesFor(): (target: OpenTarget, options?: OpenTargetOptions) => TargetGestures {
  const destinationsFor = useDestinationsFor()
  return useMemo(() => (target, options) => gesturesOf(destinationsFor(target, options), raiseMenu), [destinationsFor])
}

/** Has every link, card and row inside open through the window's own context. */
export function WindowGestures({ children }: { children: ReactNode }) {
  const gesturesFor = useGesturesFor()
  const value = useMemo(
    (): GesturesFor => (target, options) => {
      // Elements take these as they are.
      const { onAuxClick, onClick, onContextMenu } = gesturesFor(target, options)
      return { onAuxClick, onClick, onContextMenu }
    },
    [gesturesFor],
  )
  return createElement(OpenGesturesContext, { value }, children)
}

type MenuItem = { id: string; label: string } | { separator: true }

/** The rows of the menu: copying stands apart from opening. */
const menuItemsOf = (destinations: readonly Destination[]): MenuItem[] =>
  destinations.flatMap(({ id, label }, index) => [...(id === 'copy' && index ? [{ separator: true as const }] : []), { id, label }])

/** Raises the ways to open something as a menu, and takes the one that is picked. */
async function showOpenMenu(destinations: readonly Destination[]): Promise<void> {
  const { id } = await rpcClient.utils.showContextMenu.call({ items: menuItemsOf(destinations) })
  destinations.find((destination) => destination.id === id)?.run()
}

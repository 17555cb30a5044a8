import { createElement, useContext, useMemo, type ReactNode } from 'react'
import { OpenGesturesContext, type GesturesFor, type OpenTarget, type OpenTargetOptions } from '../../../kit/tools/open-gestures.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { WindowContext } from '../../tabs/context.ts'
import { rpcClient } from '../../base/rpc/client.ts'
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

/** Returns a function that gives the ways to open a target from the caller's place in the window. */
export function useDestinationsFor(): (target: OpenTarget, options?: OpenTargetOptions) => Destination[] {
  const window = useContext(WindowContext)
  return useMemo(() => {
    return (target, options) => destinationsOf(target, options, { copy, openOutside: openExternalLink, reveal, window })
  }, [window])
}

/** For lists in which each row opens something else. */
export function useGesturesFor(): (target: OpenTarget, options?: OpenTargetOptions) => TargetGestures {
  const destinationsFor = useDestinationsFor()
  return useMemo(() => (target, options) => gesturesOf(destinationsFor(target, options), raiseMenu), [destinationsFor])
}

/** Makes all links, cards and rows inside open things through the window's own context. */
export function WindowGestures({ children }: { children: ReactNode }) {
  const gesturesFor = useGesturesFor()
  const value = useMemo(
    (): GesturesFor => (target, options) => {
      // Elements take all properties of this object, so it must have only these.
      const { onAuxClick, onClick, onContextMenu } = gesturesFor(target, options)
      return { onAuxClick, onClick, onContextMenu }
    },
    [gesturesFor],
  )
  return createElement(OpenGesturesContext, { value }, children)
}

type MenuItem = { id: string; label: string } | { separator: true }

/** The rows of the menu. A separator divides copying from opening. */
const menuItemsOf = (destinations: readonly Destination[]): MenuItem[] =>
  destinations.flatMap(({ id, label }, index) => [...(id === 'copy' && index ? [{ separator: true as const }] : []), { id, label }])

/** Shows the ways to open something as a menu, and runs the chosen one. */
async function showOpenMenu(destinations: readonly Destination[]): Promise<void> {
  const { id } = await rpcClient.utils.showContextMenu.call({ items: menuItemsOf(destinations) })
  destinations.find((destination) => destination.id === id)?.run()
}

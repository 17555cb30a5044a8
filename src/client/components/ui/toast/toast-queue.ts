import type { toast } from 'sonner'

/** What draws toasts. The window starts without it. */
type Layer = Pick<typeof toast, 'custom' | 'dismiss'>

let layer: Layer | undefined
const waiting: ((layer: Layer) => void)[] = []

/** Does something with the toasts on screen, in the order asked, as soon as there is something that draws them. */
export function onLayer(act: (layer: Layer) => void): void {
  if (layer) act(layer)
  else waiting.push(act)
}

export function layerIsUp(up: Layer): void {
  layer = up
  for (const act of waiting.splice(0)) act(up)
}

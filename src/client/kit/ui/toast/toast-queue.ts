import type { toast } from 'sonner'

/** The component that renders toasts. It loads after the window has started. */
type Layer = Pick<typeof toast, 'custom' | 'dismiss'>

let layer: Layer | undefined
const waiting: ((layer: Layer) => void)[] = []

/** Runs an action on the toast layer, in the order of the calls, as soon as the layer has loaded. */
export function onLayer(act: (layer: Layer) => void): void {
  if (layer) act(layer)
  else waiting.push(act)
}

export function layerIsUp(up: Layer): void {
  layer = up
  for (const act of waiting.splice(0)) act(up)
}

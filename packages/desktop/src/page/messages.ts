import { link } from './live-link.ts'

const listeners = new Map<string, Set<(value: unknown) => void>>()

link.take = (told) => {
  const [name, value] = told
  const heard = listeners.get(name)
  if (heard?.size) for (const listener of Array.from(heard)) listener(value)
  else link.untaken.push(told)
}

/** Hears what the main process sends under this name, also what came before anybody listened. */
export function onMessage(name: string, listener: (value: unknown) => void): () => void {
  const heard = listeners.get(name) ?? new Set()
  listeners.set(name, heard.add(listener))
  for (const told of link.untaken.filter(([untaken]) => untaken === name)) {
    link.untaken.splice(link.untaken.indexOf(told), 1)
    listener(told[1])
  }
  return () => void heard.delete(listener)
}

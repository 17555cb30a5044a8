import type { ComponentType } from 'react'
import { createPortal } from 'react-dom'
import type { ListingEntry } from '../contracts.ts'

/**
 * The elements that contain the gallery's previews. Each preview has its own element, which moves into whatever container the gallery
 * renders for it. The preview thus keeps its state while the person browses.
 */
export class StageElements {
  readonly #containers = new Map<string, HTMLElement>()
  readonly #hosts = new Map<string, HTMLElement>()
  readonly #refs = new Map<string, (host: HTMLElement | null) => void>()

  keepOnly(paths: readonly string[]): void {
    for (const path of this.#containers.keys()) {
      if (paths.includes(path)) continue
      this.#containers.get(path)?.remove()
      this.#containers.delete(path)
      this.#refs.delete(path)
    }
    for (const path of paths) {
      if (this.#containers.has(path)) continue
      const container = document.createElement('div')
      container.className = 'flex size-full items-center justify-center contain-layout contain-paint'
      this.#containers.set(path, container)
      this.#hosts.get(path)?.append(container)
    }
  }
  containerOf = (path: string): HTMLElement | undefined => this.#containers.get(path)

  /** Returns the `ref` for the element that should contain a file's preview. */
  hostRef = (path: string): ((host: HTMLElement | null) => void) => {
    const known = this.#refs.get(path)
    if (known) return known
    const ref = (host: HTMLElement | null) => {
      const container = this.#containers.get(path)
      if (host) {
        this.#hosts.set(path, host)
        if (container) host.append(container)
      } else {
        this.#hosts.delete(path)
        container?.remove()
      }
    }
    this.#refs.set(path, ref)
    return ref
  }
}

export const StagePreviews = ({
  elements,
  entryAt,
  paths,
  Stage,
}: {
  elements: StageElements
  entryAt: (path: string) => ListingEntry | undefined
  paths: readonly string[]
  Stage: ComponentType<{ file: ListingEntry }>
}) =>
  paths.map((path) => {
    const [file, container] = [entryAt(path), elements.containerOf(path)]
    return file && container && createPortal(<Stage file={file} />, container, path)
  })

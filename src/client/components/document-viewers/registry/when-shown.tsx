import type { ComponentType, ReactNode } from 'react'
import { onDemand } from '../../../lib/on-demand.ts'
import { FileLoading } from '../states/file-loading.tsx'

/** A viewer whose libraries are so large that a window fetches them with the first file of their kind, and not before. */
export function whenShown<Props extends object>(load: () => Promise<ComponentType<Props>>): (props: Props) => ReactNode {
  const useModule = onDemand(async () => ({ Component: await load() }))
  return function Shown(props) {
    const module = useModule(true)
    return module ? <module.Component {...props} /> : <FileLoading />
  }
}

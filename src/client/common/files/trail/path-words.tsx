import { api } from '../../base/bridge-api.ts'
import { pathWords } from './crumbs.ts'
import { useVolumesAround } from './use-computer-volumes.ts'

/** Where a file or folder is, as the person knows it. */
export function PathWords({ path }: { path: string }) {
  const volumes = useVolumesAround(path)
  return <span>{pathWords(path, { home: api?.homeDir, volumes })}</span>
}

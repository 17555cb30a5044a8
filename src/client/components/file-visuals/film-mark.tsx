import { useQuery } from '@tanstack/react-query'
import { rpcClient } from '../../rpc/client.ts'
import { FileTypeGlyph, FileTypeIcon } from './file-type-icon.tsx'
import { resolveEntryIcon } from './file-type-icons.ts'

type FilmMarkProps = { className?: string; hostPath: string; name: string; sound: string }

/** The icon of what is named as a film: that of the type `sound` once the file turns out to have no picture. */
export function FilmMark({ className, hostPath, name, sound }: FilmMarkProps) {
  const { data: probe } = useQuery(rpcClient.files.probeMedia.queryOptions({ input: { path: hostPath }, retry: false }))
  if (probe?.picture !== false) return <FileTypeIcon className={className} fileName={name} />
  return <FileTypeGlyph className={className} icon={resolveEntryIcon('', sound)} />
}

import { useQuery } from '@tanstack/react-query'
import { rpcClient } from '../base/rpc/client.ts'
import { FileTypeGlyph, FileTypeIcon } from './file-type-icon.tsx'
import { resolveEntryIcon } from './file-type-icons.ts'

type FilmMarkProps = { className?: string; hostPath: string; name: string; sound: string }

/** The icon of a video file. If the file turns out to contain no video, it becomes the icon of the type `sound`. */
export function FilmMark({ className, hostPath, name, sound }: FilmMarkProps) {
  const { data: probe } = useQuery(rpcClient.files.probeMedia.queryOptions({ input: { path: hostPath }, retry: false }))
  if (probe?.picture !== false) return <FileTypeIcon className={className} fileName={name} />
  return <FileTypeGlyph className={className} icon={resolveEntryIcon('', sound)} />
}

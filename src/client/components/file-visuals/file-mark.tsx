import { useQuery } from '@tanstack/react-query'
import { soundTypeIfNoPicture } from '../../lib/file-kinds.ts'
import { rpcClient } from '../../rpc/client.ts'
import { FileTypeGlyph, FileTypeIcon } from './file-type-icon.tsx'
import { resolveEntryIcon } from './file-type-icons.ts'

type FileMarkProps = { className?: string; hostPath: string | undefined; name: string }

/** The icon of a file's kind. What is named as a film and only sounds wears that of a sound, as its viewer opens it. */
export function FileMark({ className, hostPath, name }: FileMarkProps) {
  const sound = soundTypeIfNoPicture(name)
  if (hostPath === undefined || sound === undefined) return <FileTypeIcon className={className} fileName={name} />
  return <FilmMark className={className} hostPath={hostPath} name={name} sound={sound} />
}

function FilmMark({ className, hostPath, name, sound }: { className?: string; hostPath: string; name: string; sound: string }) {
  const { data: probe } = useQuery(rpcClient.files.probeMedia.queryOptions({ input: { path: hostPath }, retry: false }))
  if (probe?.picture !== false) return <FileTypeIcon className={className} fileName={name} />
  return <FileTypeGlyph className={className} icon={resolveEntryIcon('', sound)} />
}

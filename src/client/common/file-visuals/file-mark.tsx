import { soundTypeIfNoPicture } from './file-kinds.ts'
import { whenDrawn } from '../../kit/ui/late.tsx'
import { FileTypeIcon } from './file-type-icon.tsx'

const FilmMark = whenDrawn(async () => (await import('./film-mark.tsx')).FilmMark)

type FileMarkProps = { className?: string; hostPath: string | undefined; name: string }

/** The icon of a file's type. A video file that contains only sound gets the icon of a sound, because that is how its viewer opens it. */
export function FileMark({ className, hostPath, name }: FileMarkProps) {
  const sound = soundTypeIfNoPicture(name)
  if (hostPath === undefined || sound === undefined) return <FileTypeIcon className={className} fileName={name} />
  return <FilmMark className={className} hostPath={hostPath} name={name} sound={sound} />
}

import { useState, type ReactNode } from 'react'
import { drawableAddress } from '../../../../shared/app-files.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { FileTypeIcon } from '../../file-visuals/file-type-icon.tsx'
import { useFileOpenTarget } from './file-open-target.ts'
import type { OpenableFile } from './open-outside.ts'

type IconWithFallbackProps = { className?: string; fallback: ReactNode; src?: string }

/** An image that may be missing. After a failure, it isn't tried again until its address changes. */
export function IconWithFallback({ className, fallback, src }: IconWithFallbackProps) {
  const [failed, setFailed] = useState<string>()
  if (src === undefined || src === failed) return fallback
  return <img alt="" className={className} draggable={false} onError={() => setFailed(src)} src={drawableAddress(src)} />
}

/** The icon of the program that opens a file, otherwise the file's own. */
export const OpenTargetIcon = ({ className, file }: { className?: string; file: OpenableFile }) => (
  <IconWithFallback
    className={className}
    fallback={<FileTypeIcon className={className} fileName={nameOf(file.hostPath)} />}
    src={useFileOpenTarget(file).iconUrl}
  />
)

import { File } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { drawableAddress } from '../../../shared/app-files.ts'
import { useFileOpenTarget } from './file-open-target.ts'
import type { OpenableFile } from './open-outside.ts'

type IconWithFallbackProps = { className?: string; fallback: ReactNode; src?: string }

/** An image that may not be there; one that failed is not tried again until its address changes. */
export function IconWithFallback({ className, fallback, src }: IconWithFallbackProps) {
  const [failed, setFailed] = useState<string>()
  if (src === undefined || src === failed) return fallback
  return <img alt="" className={className} draggable={false} onError={() => setFailed(src)} src={drawableAddress(src)} />
}

/** The icon of the program that opens a file. */
export const OpenTargetIcon = ({ className, file }: { className?: string; file: OpenableFile }) => (
  <IconWithFallback className={className} fallback={<File className={className} />} src={useFileOpenTarget(file).iconUrl} />
)

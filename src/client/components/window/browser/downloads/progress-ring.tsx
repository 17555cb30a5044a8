/*
 * Sums up several downloads and draws the share received as an arc over a faint full circle.
 */
import type { DownloadRecord } from '../../../../../shared/browser/downloads.ts'
import { cn } from '../../../../lib/cn.ts'

const RADIUS = 9
/**
 * The circumference, about 56.5, turns a fraction into a dash length.
 */
const LENGTH = 2 * Math.PI * RADIUS

/** How far downloads have come together. It turns while nobody knows. */
export function ProgressRing({
  className,
  downloads,
}: {
  className?: string
  downloads: readonly Pick<DownloadRecord, 'receivedBytes' | 'totalBytes'>[]
}) {
  // Downloads of unknown size count in neither sum, or their bytes would inflate the share.
  const known = downloads.filter(({ totalBytes }) => totalBytes > 0)
  const total = known.reduce((sum, { totalBytes }) => sum + totalBytes, 0)
  const received = known.reduce((sum, { receivedBytes }) => sum + receivedBytes, 0)
  // With 30 of 100 and 20 of 100 bytes this is 0.25, a dash of about 14.1. It is capped at 1, and
  // undefined without any known size, which gives a turning quarter.
  const fraction = total > 0 ? Math.min(1, received / total) : undefined
  const circle = { cx: 11, cy: 11, fill: 'none', r: RADIUS, strokeWidth: 2 }
  return (
    <svg aria-hidden className={cn('size-5.5 -rotate-90', fraction === undefined && 'animate-spin', className)} viewBox="0 0 22 22">
      <circle {...circle} className="opacity-15" stroke="currentColor" />
      <circle
        {...circle}
        className="stroke-brand transition-[stroke-dasharray] duration-(--time-settle) ease-out"
        strokeDasharray={`${LENGTH * (fraction ?? 0.25)} ${LENGTH}`}
        strokeLinecap="round"
      />
    </svg>
  )
}

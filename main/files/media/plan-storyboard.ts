import { z } from 'zod'
import type { MediaProbe } from './probe.ts'

const STORYBOARD_LIMITS = {
  minDurationSeconds: 5,
  frames: 30,
  minIntervalSeconds: 1,
  frameWidth: 192,
  columns: 6,
}

export const StoryboardPlanSchema = z.object({
  columns: z.int().positive(),
  rows: z.int().positive(),
  count: z.int().positive(),
  frameWidth: z.int().positive(),
  frameHeight: z.int().positive(),
  /** The seconds between two frames. */
  interval: z.number().positive(),
})
export type StoryboardPlan = z.infer<typeof StoryboardPlanSchema>

/** The grid of a film's frames; null for a film that is too short, or whose length or shape is unknown. */
export function planStoryboard({ durationSeconds = 0, height = 0, width = 0 }: Omit<MediaProbe, 'picture'>): StoryboardPlan | null {
  const { columns, frames, frameWidth, minDurationSeconds, minIntervalSeconds } = STORYBOARD_LIMITS
  if (!Number.isFinite(durationSeconds) || durationSeconds < minDurationSeconds || !(width > 0 && height > 0)) return null
  const count = Math.min(frames, Math.floor(durationSeconds / minIntervalSeconds))
  return {
    columns: Math.min(columns, count),
    rows: Math.ceil(count / columns),
    count,
    frameWidth,
    frameHeight: Math.max(2, Math.round((frameWidth * height) / width / 2) * 2),
    interval: durationSeconds / count,
  }
}

/** Each frame is taken from the middle of its interval. */
export const frameTimes = ({ count, interval }: Pick<StoryboardPlan, 'count' | 'interval'>): string[] =>
  Array.from({ length: count }, (_, index) => ((index + 0.5) * interval).toFixed(3))

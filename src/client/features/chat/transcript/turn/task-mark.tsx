/*
 * Turns a task's facts into one of five standings and draws the icon and color that belong to it.
 * Facts that are undefined or marked `gone` skip that choice: they get the same list icon as a
 * working task, but in a muted color.
 */
import { Check, ListTree, MessageCircleQuestionMark, Square, TriangleAlert, type LucideIcon } from 'lucide-react'
import { cn } from '../../../../kit/tools/cn.ts'
import type { TaskCardFacts } from '../task-facts.ts'

type Standing = 'done' | 'failed' | 'stopped' | 'waiting' | 'working'

const LOOKS: Readonly<Record<Standing, { icon: LucideIcon; ink: string }>> = {
  done: { icon: Check, ink: 'text-success-ink' },
  failed: { icon: TriangleAlert, ink: 'text-destructive-ink' },
  stopped: { icon: Square, ink: 'fill-current/22 text-muted-foreground' },
  waiting: { icon: MessageCircleQuestionMark, ink: 'text-warning-ink' },
  working: { icon: ListTree, ink: 'text-brand-ink' },
}

/**
 * If several flags are set, the first match wins, so a task with both `working` and `failed` shows
 * as working. With none of the four set, it counts as done.
 */
const standingOf = ({ failed, stopped, waiting, working }: TaskCardFacts): Standing =>
  working ? 'working' : waiting ? 'waiting' : failed ? 'failed' : stopped ? 'stopped' : 'done'

/** An icon for a task's state. The task's line says the same in words. */
export function TaskMark({ facts }: { facts: TaskCardFacts | undefined }) {
  const { icon: Icon, ink } = facts && !facts.gone ? LOOKS[standingOf(facts)] : { icon: ListTree, ink: 'text-muted-foreground' }
  return <Icon absoluteStrokeWidth aria-hidden className={cn('mt-0.5 shrink-0', ink)} size={16} strokeWidth={1.5} />
}

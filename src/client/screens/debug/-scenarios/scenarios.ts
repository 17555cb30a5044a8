/*
 * Lists the scripted chats and plays the script of a chosen one into frames.
 */
import { AT_THE_LIMITS } from './at-the-limits.ts'
import { devNotes } from './dev-notes.ts'
import type { Scenario, WrittenScenario } from './frame.ts'
import { playScript } from './playback.ts'
import { TASKS } from './tasks-of-a-chat.ts'
import { TOUR_BUDGET } from './tour-budget.ts'

/** The scripted chats, in the order of the menu. */
export const SCENARIOS: readonly WrittenScenario[] = [TOUR_BUDGET, TASKS, AT_THE_LIMITS, devNotes]

/**
 * Each call plays the script again, so message ids and times differ between runs.
 */
export const playScenario = (scenario: WrittenScenario): Scenario => ({ ...scenario, frames: playScript(scenario.script) })

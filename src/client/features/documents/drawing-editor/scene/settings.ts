import { isRecord } from '@tesselwick/shared/is-record.ts'

/** The background and grid settings stored in a drawing. The rest of the canvas's state belongs to the person who looks at it. */
export type SceneSettings = { viewBackgroundColor: string; gridModeEnabled: boolean; gridSize: number; gridStep: number }

const PLAIN: SceneSettings = { viewBackgroundColor: '#ffffff', gridModeEnabled: false, gridSize: 20, gridStep: 5 }

/** Accepts only colours, because the canvas puts them into the page's styles, where `url()` would load something. */
export const isColour = (value: unknown): value is string => typeof value === 'string' && /^(?!.*url\s*\()[#\w\s(),.%/-]*$/i.test(value)

const sizeOf = (value: unknown, usual: number) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(100, Math.max(1, Math.round(value))) : usual

/** A drawing's settings, with defaults for those that the file leaves out. */
export function settingsOf(appState: unknown): SceneSettings {
  if (!isRecord(appState)) return PLAIN
  const { gridModeEnabled, gridSize, gridStep, viewBackgroundColor } = appState
  return {
    viewBackgroundColor: isColour(viewBackgroundColor) && viewBackgroundColor ? viewBackgroundColor : PLAIN.viewBackgroundColor,
    gridModeEnabled: gridModeEnabled === true,
    gridSize: sizeOf(gridSize, PLAIN.gridSize),
    gridStep: sizeOf(gridStep, PLAIN.gridStep),
  }
}

/** The settings that have changed, with their new values. */
export const changedSettings = (before: SceneSettings, after: SceneSettings): Partial<SceneSettings> =>
  Object.fromEntries(Object.entries(after).filter(([name, value]) => before[name as keyof SceneSettings] !== value))

import { expect, test } from 'vitest'
import { appZoomAfter, clampZoom, type ZoomCommand } from './zoom.ts'

test.each<[ZoomCommand, number, number]>([
  ['zoomIn', 2, 2],
  ['zoomOut', 0.5, 0.5],
  ['zoomIn', 1.04, 1.1],
  ['zoomOut', 1.04, 1],
  ['zoomOut', 1.003, 0.9],
  ['zoomOut', 0.67, 0.5],
  ['zoomReset', 1.75, 1],
])('%s at %d gives %d', (command, from, to) => {
  expect(appZoomAfter(command, from)).toBe(to)
})

test.each([
  ['1.5', 1],
  [NaN, 1],
  [0, 0.5],
  [0.333, 0.5],
  [3, 2],
  [1.004, 1],
])('a stored zoom of %j is read as %d', (kept, read) => {
  expect(clampZoom(kept)).toBe(read)
})

/*
 * Checks which project a text names, including case, word boundaries and accented letters.
 */
import { expect, test } from 'vitest'
import { projectNamedIn } from './suggested-project.ts'

const projects = ['Home', 'Spring tour', 'Spring', 'Café'].map((name) => ({ name }))

test.each([
  ['I go home now', undefined],
  ['What does Home need?', 'Home'],
  ['Homework', undefined],
  ['the budget of the SPRING TOUR, please', 'Spring tour'],
  ['Spring is here', 'Spring'],
  ['Springs', undefined],
  ['(Café)', 'Café'],
  ['', undefined],
])('%j is about %s', (words, name) => {
  // Without a match there is no project, and `?.` yields the expected undefined.
  expect(projectNamedIn(words, projects)?.name).toBe(name)
})

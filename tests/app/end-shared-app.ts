import { afterAll } from 'vitest'
import { endKept } from './shared-app.ts'

// Runs with each file of tests, which share the module of the shared app.
afterAll(endKept)

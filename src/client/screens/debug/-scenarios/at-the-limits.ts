import type { WrittenScenario } from './frame.ts'
import { platformFailure, read } from './tool-fixtures.ts'

/** Turns that end in every way except successfully. */
export const AT_THE_LIMITS: WrittenScenario = {
  id: 'at-the-limits',
  name: 'Failures, stops and limits',
  script: [
    { kind: 'user', text: 'Read me the old price list.' },
    { kind: 'empty-step' },
    {
      kind: 'call',
      type: 'tool-read_file',
      input: { explanation: 'Read the price list', filePath: 'Prices 2019.csv' },
      error: 'EACCES: permission denied',
    },
    { kind: 'pause' },
    {
      kind: 'fail',
      error: platformFailure({
        classification: 'rate-limit',
        code: 'rate-limit',
        details: { retryAfterSeconds: 20 },
        message: 'Too many requests',
        name: 'GatewayError',
        statusCode: 429,
      }),
    },
    { kind: 'user', text: 'Try again.' },
    {
      kind: 'same-step',
      acts: [
        { kind: 'prose', text: 'I look for a newer one beside it.' },
        read({ explanation: 'Read the newer price list', filePath: 'Prices 2025.csv' }),
      ],
    },
    { kind: 'stop' },
    { kind: 'user', text: 'Go on, and compare every year since then.' },
    { kind: 'activity', title: 'Compare the years' },
    read({ explanation: 'Read the list of 2020', filePath: 'Prices 2020.csv' }),
    read({ explanation: 'Read the list of 2021', filePath: 'Prices 2021.csv' }),
    { kind: 'max-steps', maxStepCount: 500 },
  ],
}

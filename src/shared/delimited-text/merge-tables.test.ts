import { seededRandom } from '@tesselwick/shared/seeded-random.ts'
import { expect, test } from 'vitest'
import { type CellChange, noNotes, refOf, replayEdits, rowsAtEnd, type TableEdit } from './edits.ts'
import { mergeTables } from './merge-tables.ts'
import { parseCsv } from './parse-csv.ts'

const read = (text: string, delimiter = ',') => parseCsv(text, delimiter)
const ref = (text: string, record: number) => refOf(read(text), record)
const set = (text: string, record: number, column: number, value: string): TableEdit => {
  const { headerRecord, values } = read(text)
  const cell: CellChange = {
    ref: ref(text, record),
    column,
    header: values[headerRecord][column] ?? '',
    before: values[record][column] ?? '',
    value,
  }
  return { kind: 'cells', cells: [cell] }
}
const merge = (base: string, edits: readonly TableEdit[], theirs: string, delimiter = ',') =>
  mergeTables({ base: read(base), ours: replayEdits(read(base), edits).doc, theirs: read(theirs, delimiter) })

const base = 'id,name\n1,a\n2,b\n3,c\n'
const towns = 'name,town,paid\na,x,\nb,y,\nc,y,no\nd,z,\n'
const mails = 'name,mail,paid\na,a@x,yes\nb,b@x,yes\nc,c@x,yes\n'
const counts = 'town,year,count,seen\nGhent,1,5,no\nGhent,2,5,no\nBruges,1,7,no\nBruges,2,7,yes\nGhent,3,5,no\n'
const alike = 'name,age\n,\n,\n,\n,\nlast,1\n'
test.each<[string, string, TableEdit[], string, string | undefined, object]>([
  ['follows a row that moved', base, [set(base, 3, 1, 'x')], 'id,name\n3,c\n9,z\n1,a\n2,b\n', 'id,name\n3,x\n9,z\n1,a\n2,b\n', {}],
  ['is there once if both made it', base, [set(base, 1, 1, 'x')], 'id,name\n1,x\n2,b\n3,c\n', 'id,name\n1,x\n2,b\n3,c\n', {}],
  ['goes into no row that nobody can recognise', base, [set(base, 1, 1, 'x')], 'id,name\n1,q\n2,b\n3,c\n', undefined, {}],
  [
    'finds a row in which cells were filled in',
    base,
    [set(base, 1, 1, 'x')],
    'id,name,age\n3,c,7\n1,a,8\n2,b,9\n',
    'id,name,age\n3,c,7\n1,x,8\n2,b,9\n',
    {},
  ],
  [
    'follows a column that moved',
    base,
    [set(base, 1, 1, 'x')],
    'new,id,name\n,1,a\n,2,b\n,3,c\n',
    'new,id,name\n,1,x\n,2,b\n,3,c\n',
    { byPosition: 1 },
  ],
  ['renames a column beside another new name', base, [set(base, 0, 0, 'key')], 'id,label\n1,a\n', 'key,label\n1,a\n', {}],
  ['never writes above a header', base, [set(base, 1, 1, 'x')], '\n\nid,nom\n1,a\n', '\n\nid,nom\n1,x\n', { byPosition: 1 }],
  [
    'finds its row by its place if a column was filled in anew, and no other has names',
    counts,
    [set(counts, 3, 1, '9')],
    'town,year,count,seen\nGhent,1,a,no\nGhent,2,b,no\nBruges,1,c,no\nBruges,2,d,yes\nGhent,3,e,no\n',
    'town,year,count,seen\nGhent,1,a,no\nGhent,2,b,no\nBruges,9,c,no\nBruges,2,d,yes\nGhent,3,e,no\n',
    {},
  ],
  [
    'stays beside another cell of the same row, and words in some of a column, if no column has names',
    counts,
    [set(counts, 3, 1, '9')],
    'town,year,count,seen\nGhent,1,5,no\nGhent,2,done,no\nBruges,1,done,no\nBruges,2,7,yes\nGhent,3,5,no\n',
    'town,year,count,seen\nGhent,1,5,no\nGhent,2,done,no\nBruges,9,done,no\nBruges,2,7,yes\nGhent,3,5,no\n',
    {},
  ],
  [
    'goes into no row that has replaced its own',
    counts,
    [set(counts, 3, 1, '9')],
    'town,year,count,seen\nGhent,1,5,no\nGhent,2,5,no\nBruges,4,8,no\nBruges,2,7,yes\nGhent,3,5,no\n',
    undefined,
    {},
  ],
  [
    'goes into no other row if those with a number were counted anew',
    'nr,name\n1,a\n2,b\n3,c\n4,d\n',
    [set('nr,name\n1,a\n2,b\n3,c\n4,d\n', 2, 1, 'x')],
    'nr,name\n1,a\n2,c\n3,d\n4,new\n',
    undefined,
    {},
  ],
  [
    'deletes no row that changed',
    base,
    [{ kind: 'deleteRows', refs: [ref(base, 1), ref(base, 2)] }],
    'id,name\n1,q\n3,c\n2,b\n',
    'id,name\n1,q\n3,c\n',
    {},
  ],
  [
    'keeps a row that the other writer has removed',
    base,
    [set(base, 2, 1, 'x')],
    'id,name\n1,a\n3,c\n',
    'id,name\n1,a\n2,x\n3,c\n',
    { keptYours: 1 },
  ],
  [
    'keeps new rows at the end in their order, behind those of the other writer',
    base,
    [rowsAtEnd(read(base), [['4', 'mine']]), rowsAtEnd(read(`${base}4,mine\n`), [['5', 'too']])],
    `${base}9,theirs\n`,
    `${base}9,theirs\n4,mine\n5,too\n`,
    {},
  ],
  [
    'goes into none of several empty rows if they have filled one, too',
    alike,
    [set(alike, 2, 1, '7')],
    'name,age\n,\nAart,\n,\n,\nlast,1\n',
    undefined,
    {},
  ],
  [
    'goes into one of several empty rows that were sorted to the end',
    alike,
    [set(alike, 2, 1, '7')],
    'name,age\nlast,1\n,\n,\n,\n,\n',
    'name,age\nlast,1\n,\n,7\n,\n,\n',
    {},
  ],
  ['stays if all empty rows are gone', alike, [set(alike, 2, 1, '7')], 'name,age\nlast,1\n', 'name,age\n,7\nlast,1\n', {}],
  [
    'moves down with empty rows',
    alike,
    [set(alike, 2, 1, '7')],
    'name,age\nnew,2\n,\n,\n,\n,\nlast,1\n',
    'name,age\nnew,2\n,\n,7\n,\n,\nlast,1\n',
    {},
  ],
  [
    'deletes an empty row, and none that was filled',
    alike,
    [{ kind: 'deleteRows', refs: [ref(alike, 2)] }],
    'name,age\n,\nAart,\n,\n,\nlast,1\n',
    'name,age\n,\nAart,\n,\nlast,1\n',
    {},
  ],
  [
    'deletes both of two equal rows that moved down',
    'h\na\na\nb\n',
    [{ kind: 'deleteRows', refs: [ref('h\na\na\nb\n', 1), ref('h\na\na\nb\n', 2)] }],
    'h\nnew\na\na\nb\n',
    'h\nnew\nb\n',
    {},
  ],
  [
    'stays in its row if the one above, which had the same town, is deleted',
    towns,
    [
      { kind: 'deleteRows', refs: [ref(towns, 2)] },
      set('name,town,paid\na,x,\nc,y,no\nd,z,\n', 2, 2, 'mine'),
      rowsAtEnd(read('name,town,paid\na,x,\nc,y,mine\nd,z,\n'), [['e', '', '']]),
    ],
    'name,town,paid,mail\na,x,,1\nb,y,,2\nc,y,no,3\nd,z,,4\n',
    'name,town,paid,mail\na,x,,1\nc,y,mine,3\nd,z,,4\ne,,,\n',
    {},
  ],
  [
    'stays in its row if the one above, which had less in common with it, is deleted',
    mails,
    [{ kind: 'deleteRows', refs: [ref(mails, 2)] }, set('name,mail,paid\na,a@x,yes\nc,c@x,yes\n', 2, 1, 'c@y')],
    'name,mail,paid,fee\na,a@x,yes,1\nb,b@x,yes,2\nc,c@x,yes,3\n',
    'name,mail,paid,fee\na,a@x,yes,1\nc,c@y,yes,3\n',
    {},
  ],
  [
    'stays in its row if a new one above has something in common with it, too',
    mails,
    [set(mails, 3, 0, 'd'), { kind: 'restoreRows', runs: [{ above: ref(mails, 2), rows: ['new,,yes'] }] }],
    'name,mail,paid,fee\na,a@x,yes,1\nb,b@x,yes,2\nc,c@x,yes,3\n',
    'name,mail,paid,fee\na,a@x,yes,1\nb,b@x,yes,2\nnew,,yes,\nd,c@x,yes,3\n',
    {},
  ],
  [
    'finds a row by its name if all else that only it had is corrected',
    mails,
    [set(mails, 2, 2, 'no')],
    'name,mail,paid\nc,c@x,yes\na,a@x,yes\nb,b@y,yes\n',
    'name,mail,paid\nc,c@x,yes\na,a@x,yes\nb,b@y,no\n',
    {},
  ],
  [
    'goes into a new row, and not into a deleted one above it',
    base,
    [
      { kind: 'deleteRows', refs: [ref(base, 2)] },
      set('id,name\n1,a\n3,c\n', 2, 0, '4'),
      rowsAtEnd(read('id,name\n1,a\n4,c\n'), [['', '']]),
    ],
    'id,name,age\n1,a,7\n2,b,8\n3,c,9\n',
    'id,name,age\n1,a,7\n4,c,9\n,,\n',
    {},
  ],
  [
    'is a new row if the last one was deleted before it',
    base,
    [{ kind: 'deleteRows', refs: [ref(base, 3)] }, rowsAtEnd(read('id,name\n1,a\n2,b\n'), [['4', 'd']])],
    'id,name,age\n1,a,7\n2,b,8\n3,c,9\n',
    'id,name,age\n1,a,7\n2,b,8\n4,d,\n',
    {},
  ],
])('a change beside another writer’s %s', (_name, before, edits, theirs, text, notes) => {
  const merged = merge(before, edits, theirs)
  expect(merged && [merged.doc.text, merged.notes]).toEqual(text === undefined ? undefined : [text, { ...noNotes(), ...notes }])
})

test('edits that lead from the other writer’s table to the merged one can be merged again', () => {
  const first = merge(base, [set(base, 2, 1, 'x'), { kind: 'addColumn', name: 'n' }], base)
  expect(first && replayEdits(read(base), first.edits).doc.text).toBe('id,name,n\n1,a,\n2,x,\n3,c,\n')
  expect(merge(base, first?.edits ?? [], `id,name\n0,o\n${base.slice(8)}`)?.doc.text).toBe('id,name,n\n0,o,\n1,a,\n2,x,\n3,c,\n')
})

type Rows = readonly (readonly string[])[]
const written = (rows: Rows, delimiter = ',', eol = '\n') => rows.map((row) => row.join(delimiter) + eol).join('')
const forms: Record<string, { delimiter?: string; write: (rows: Rows) => string }> = {
  'as it was': { write: (rows) => written(rows) },
  sorted: { write: ([names, ...rows]) => written([names, ...rows.toSorted(([one], [other]) => one.localeCompare(other))]) },
  'with numbered rows and 16 as 16.0': {
    write: (rows) => written(rows.map((row, at) => [at ? String(at - 1) : '', ...row.map((value) => value.replace(/^\d+$/, '$&.0'))])),
  },
  'with an id in front, as Windows writes it': {
    write: (rows) =>
      written(
        rows.map((row, at) => [at ? String(at) : 'id', ...row]),
        ',',
        '\r\n',
      ),
  },
  quoted: { write: (rows) => written(rows.map((row) => row.map((value) => `"${value}"`))) },
  'with another delimiter': { delimiter: ';', write: (rows) => written(rows, ';') },
  'with another order of columns': { write: (rows) => written(rows.map(([first, ...others]) => [...others, first])) },
}
test.each(Object.entries(forms))(
  'of two writers’ rows, none is lost, doubled or mixed if a program writes the table anew %s',
  (_, form) => {
    const random = seededRandom(11)
    const upTo = (most: number) => Math.floor(random() * most)
    let merges = 0
    for (let round = 0; round < 400; round++) {
      const names = ['kind', 'name', 'mine', 'age', 'theirs']
      const rows = Array.from({ length: 5 + upTo(12) }, (_each, id) => [`k${upTo(3)}`, `Name ${id}`, '', String(20 + upTo(9)), ''])
      const theirs = rows.map((row) => row.slice())
      for (const row of theirs) if (upTo(3)) row[4] = `of ${row[1]}`
      if (upTo(2)) theirs.splice(upTo(theirs.length), 1)
      if (upTo(2)) theirs.push(['k1', 'Their new', '', '33', ''])

      const before = written([names, ...rows])
      let doc = read(before)
      const wanted = new Map<string, string>()
      const gone = new Set<string>()
      const make = (edit: TableEdit) => void (doc = replayEdits(doc, [edit]).doc)
      for (let edits = 1 + upTo(4); edits > 0; edits--) {
        const record = 1 + upTo(doc.values.length - 1)
        const name = doc.values[record][1]
        const kind = upTo(5)
        if (kind === 0 && !wanted.has(name)) {
          gone.add(name)
          make({ kind: 'deleteRows', refs: [refOf(doc, record)] })
        } else if (kind === 1) {
          const row = ['k0', `My new ${edits}`, `by me ${edits}`, '', '']
          wanted.set(row[1], row[2])
          make(rowsAtEnd(doc, [row]))
        } else {
          wanted.set(name, `by me ${edits}`)
          make(set(doc.text, record, 2, `by me ${edits}`))
        }
      }
      const made = read(form.write([names, ...theirs]), form.delimiter)
      const merged = mergeTables({ base: read(before), ours: doc, theirs: made })
      if (!merged) continue
      merges++
      const { headerRecord, values } = merged.doc
      const [name, mine, filled] = ['name', 'mine', 'theirs'].map((each) => values[headerRecord].indexOf(each))
      const found = new Map(merged.doc.rowRecords.map((record) => [values[record][name], values[record]]))
      expect(found.size).toBe(merged.doc.rowRecords.length)
      for (const [row, value] of wanted) expect(found.get(row)?.[mine]).toBe(value)
      for (const row of theirs.filter(([, each]) => !gone.has(each))) expect(found.get(row[1])?.[filled]).toBe(row[4])
      expect(
        gone
          .values()
          .filter((row) => found.has(row))
          .toArray(),
      ).toHaveLength(merged.notes.lost)
    }
    expect(merges).toBeGreaterThan(300)
  },
)

test('whatever another writer does, a value ends up in its own row, or the tables aren’t merged', () => {
  const random = seededRandom(11)
  const upTo = (most: number) => Math.floor(random() * most)
  // Values that other rows have too don't identify a row.
  const others = ['x,,open,', 'x,,open,', 'y,,open,', 'y,,open,']
  const textOf = (rows: Rows) => ['kind,mine,theirs,id', ...rows.map((row) => row.join(',')), ...others].join('\n')
  for (let round = 0; round < 1000; round++) {
    const rows = Array.from({ length: 2 + upTo(8) }, (_, id) => [['x', 'y', ''][upTo(3)], '', ['open', ''][upTo(2)], `#${id}`])
    const theirs = rows.map((row) => row.slice())
    for (let change = upTo(5); change > 0; change--) {
      const at = upTo(theirs.length)
      const kind = upTo(4)
      if (kind === 0) theirs.splice(at, 0, ['x', '', 'open', `new${change}`])
      else if (kind === 1) theirs.splice(at, 1)
      else if (kind === 2 && theirs[at]) theirs[at][2] = `filled${change}`
      else theirs.push(...theirs.splice(at, 1))
    }
    const before = textOf(rows)
    const edits: TableEdit[] = []
    const wanted = new Map<string, string>()
    for (let edit = 0; edit < 3; edit++) {
      const row = upTo(rows.length)
      edits.push(set(replayEdits(read(before), edits).doc.text, row + 1, 1, `v${edit}`))
      wanted.set(`#${row}`, `v${edit}`)
    }
    const merged = merge(before, edits, textOf(theirs))
    if (!merged) continue
    const filled = merged.doc.values.slice(1).flatMap(([, mine, , id]) => (mine ? [[id, mine]] : []))
    expect(new Map(filled.map(([id, mine]) => [id, mine]))).toEqual(wanted)
    expect(filled).toHaveLength(wanted.size)
  }
})

test('in a list that two writers fill in, no row is doubled or lost', () => {
  const random = seededRandom(11)
  const upTo = (most: number) => Math.floor(random() * most)
  let merges = 0
  for (let round = 0; round < 2000; round++) {
    const rows = Array.from({ length: 2 + upTo(5) }, (_, id) => [upTo(3) ? '' : `Name ${id}`, '', ''])
    let count = rows.length
    const [ours, theirs] = ['mine', 'theirs'].map((writer) => {
      const filled = rows.map((row) => row.slice())
      for (let cells = 1 + upTo(2); cells > 0; cells--) filled[upTo(rows.length)][1 + upTo(2)] = `${writer} ${cells}`
      if (upTo(2)) count += filled.push([`New of ${writer}`, '', '']) - rows.length
      return filled
    })
    if (upTo(2)) theirs.sort(([one], [other]) => one.localeCompare(other))
    const [base, has, now] = [rows, ours, theirs].map((each) => read(written([['name', 'voice', 'paid'], ...each])))
    const merged = mergeTables({ base, ours: has, theirs: now })
    if (!merged) continue
    merges++
    expect(merged.doc.rowRecords).toHaveLength(count)
  }
  expect(merges).toBeGreaterThan(1000)
})

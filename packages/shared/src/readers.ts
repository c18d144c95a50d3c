import * as v from 'valibot'

/**
 * Readers turn what comes in (from pages, files, the phone, the cloud) into records that are what their type says. They
 * stand beside the record's type, which follows from them. A required field that is wrong refuses its record; an optional
 * one is left out.
 */
export type Reader = v.GenericSchema

type Unchanging<Value> = Value extends object ? { readonly [Key in keyof Value]: Unchanging<Value[Key]> } : Value

/** What a reader answers. */
export type ReadBy<Some extends Reader> = Unchanging<v.InferOutput<Some>>

/** What a reader is meant to be given. */
export type GivenTo<Some extends Reader> = Unchanging<v.InferInput<Some>>

export const text = v.string()
/** For ids: without one its record says nothing. */
export const filledText = v.pipe(v.string(), v.nonEmpty())
/** For names: without the white space around them. */
export const filledName = v.pipe(v.string(), v.trim(), v.nonEmpty())
export const textOrEmpty = v.fallback(v.string(), '')
/** For ids whose absence means something else: a wrong one is one that nobody knows, and not none. */
export const idOrEmpty = v.pipe(
  v.optional(v.unknown(), ''),
  v.transform((id) => (id ? String(id) : '')),
)
/** For what people type. */
export const trimmedText = v.pipe(v.string(), v.trim())
export const amount = v.pipe(v.number(), v.finite())
export const amountOrZero = v.fallback(amount, 0)
export const flag = v.boolean()
/** What only passes through, or is read by the one who needs it. */
export const anything = v.unknown()

export function oneOf<const Options extends readonly (string | number)[]>(
  ...options: Options
): v.PicklistSchema<Options, undefined> {
  return v.picklist(options)
}

export function only<const Value extends string>(value: Value): v.LiteralSchema<Value, undefined> {
  return v.literal(value)
}

/** One of several records, told apart by one field. */
export function either<const Key extends string, const Options extends v.VariantOptions<Key>>(
  key: Key,
  options: Options,
): v.VariantSchema<Key, Options, undefined> {
  return v.variant(key, options)
}

export function orNull<Some extends Reader>(reader: Some): v.NullableSchema<Some, undefined> {
  return v.nullable(reader)
}

/** A field or argument that may be missing. What can't be read counts as missing. */
export function maybe<Some extends Reader>(reader: Some): v.OptionalSchema<Some, undefined> {
  const lenient: unknown = v.fallback(v.optional<Reader>(reader), undefined)
  return lenient as v.OptionalSchema<Some, undefined>
}

/** Has to be there; what can't be read counts as `value`. */
export function otherwise<Some extends Reader, const Value extends v.InferOutput<Some> | (() => v.InferOutput<Some>)>(
  reader: Some,
  value: Value,
): v.SchemaWithFallback<Some, Value> {
  return v.fallback(reader, value)
}

/** A record of just these fields. */
export function record<const Fields extends v.ObjectEntries>(fields: Fields): v.ObjectSchema<Fields, undefined> {
  return realRecord(v.object<v.ObjectEntries>(fields)) as v.ObjectSchema<Fields, undefined>
}

/** Also keeps the fields that it doesn't know: other versions, or other owners of the record, need them. */
export function openRecord<const Fields extends v.ObjectEntries>(fields: Fields): v.ObjectSchema<Fields, undefined> {
  return realRecord(v.looseObject<v.ObjectEntries>(fields)) as v.ObjectSchema<Fields, undefined>
}

/** Without the fields that could not be read, and never made of a list, which is an object too. */
function realRecord(object: v.GenericSchema<unknown, Readonly<Record<string, unknown>>>): unknown {
  const reader = v.pipe(
    object,
    v.transform((fields) => {
      const values = Object.values(fields)
      // mostly all are there, and lists may be long
      if (!values.includes(undefined)) return fields
      return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
    }),
  )
  const run: (typeof reader)['~run'] = (dataset, config) =>
    reader['~run'](Array.isArray(dataset.value) ? { value: undefined } : dataset, config)
  return { ...reader, '~run': run }
}

/** A list without the entries that can't be read. */
export function listOf<Some extends Reader>(
  reader: Some,
): v.GenericSchema<readonly v.InferInput<Some>[], readonly v.InferOutput<Some>[]> {
  const list: unknown = v.pipe(
    v.array(v.unknown()),
    v.transform((entries) =>
      entries.flatMap((entry) => {
        const { success, output } = v.safeParse(reader, entry)
        return success ? [output] : []
      }),
    ),
  )
  return list as v.GenericSchema<readonly v.InferInput<Some>[], readonly v.InferOutput<Some>[]>
}

export function oneOrMore<Some extends Reader>(reader: Some) {
  return v.union([reader, listOf(reader)])
}

/** For what takes the place of another list: with an entry that can't be read, none of it counts. */
export function wholeListOf<Some extends Reader>(reader: Some): v.ArraySchema<Some, undefined> {
  return v.array(reader)
}

/** Values by name, without those that can't be read. */
export function tableOf<Some extends Reader>(
  reader: Some,
): v.GenericSchema<Readonly<Record<string, v.InferInput<Some>>>, Readonly<Record<string, v.InferOutput<Some>>>> {
  const table: unknown = v.pipe(
    v.record(v.string(), v.unknown()),
    v.transform((entries) =>
      Object.fromEntries(
        Object.entries(entries).flatMap(([key, entry]) => {
          const { success, output } = v.safeParse(reader, entry)
          return success ? [[key, output]] : []
        }),
      ),
    ),
  )
  return table as v.GenericSchema<
    Readonly<Record<string, v.InferInput<Some>>>,
    Readonly<Record<string, v.InferOutput<Some>>>
  >
}

/** undefined for what can't be read. */
export function read<Some extends Reader>(reader: Some, value: unknown): ReadBy<Some> | undefined {
  return tryRead(reader, value).value
}

/** Also undefined for a text that is no JSON. */
export function readJson<Some extends Reader>(reader: Some, json: string): ReadBy<Some> | undefined {
  try {
    return read(reader, JSON.parse(json))
  } catch {
    return undefined
  }
}

interface Reading<Value> {
  readonly value?: Value
  /** Which place is wrong and what belongs there. Never what stands there, since that may be a secret. */
  readonly fault?: string
}

export function tryRead<Some extends Reader>(reader: Some, value: unknown): Reading<ReadBy<Some>> {
  const { success, output, issues } = v.safeParse(reader, value)
  if (success) return { value: output as ReadBy<Some> }
  const [issue] = issues
  return { fault: `${v.getDotPath(issue) ?? 'it'} should be ${issue.expected ?? 'different'}` }
}

import type { AnswerOf, PageBridge, RequestMethod } from '@kelvaron/shared'

/** What a part of the demo answers in place of the main process. */
export type DemoAnswers = {
  readonly [Method in RequestMethod]?: (
    ...args: Parameters<PageBridge[Method]>
  ) => AnswerOf<Method> | Promise<AnswerOf<Method>>
}

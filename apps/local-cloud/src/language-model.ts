import { Refusal, type Section } from './sections.ts'

export interface ModelQuestion {
  readonly model: string
  readonly messages: readonly { readonly role: 'system' | 'user'; readonly content: string }[]
  readonly [field: string]: unknown
}

/** A language model that says what a test tells it to. */
export interface AskedModel {
  /** Oldest first. */
  readonly questions: ModelQuestion[]
  /** The words of the answer; without them the model isn't there. */
  answer?: (question: ModelQuestion) => string | undefined
}

export function modelSection(model: AskedModel): Section {
  return {
    open: {
      'POST /llm/chat/completions': ({ body }) => {
        const question = body as ModelQuestion
        const content = model.answer?.(question)
        if (model.answer) model.questions.push(question)
        if (content === undefined) throw new Refusal(404, '没有语言模型')
        return { json: { choices: [{ message: { role: 'assistant', content } }] } }
      },
    },
  }
}

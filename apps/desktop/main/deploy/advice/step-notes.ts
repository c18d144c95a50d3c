/** What runs once wrote into the notes, up to its closing bracket. */
const WRITTEN_BACK = /执行中修正（原：[^）]*）/g
const ENDS = /^[\s，,。；;：:]+|[\s，,。；;：:]+$/g

/** The notes as the user wrote them, each at its place. */
export function stripExperienceNotes(notes: readonly string[]): string[] {
  return notes.map((note) => {
    const own = note.replace(WRITTEN_BACK, '').replace(ENDS, '')
    return own === '执行中修正的健康检查' ? '' : own
  })
}

const ASKING_WORDS = /时间|日期|当前|今天|本次|每次|动态|自动|示例|示意|命名|生成|替换|修正|按|根据|注意/

/** Do the notes ask for something, or do they only describe? */
export function notesLookInstructive(notes: readonly string[]): boolean {
  return stripExperienceNotes(notes).some((note) => ASKING_WORDS.test(note))
}

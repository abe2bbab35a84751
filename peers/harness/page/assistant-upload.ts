import type { Bilingual } from '../../../src/common/language.ts';
import type { createAssistantUploadBridge } from '../../../src/skills/upload/page.ts';
import type {
  UploadPlan,
  UploadPlanItem,
  UploadRunResult,
} from '../../../src/skills/upload/records.ts';
import { createElement } from './dom.ts';
import { createTextElement, setTranslatedText } from './texts.ts';
import {
  fieldName,
  planName,
  planText,
  stageFailureText,
  uploadFailureText,
  withList,
} from './upload-texts.ts';

declare global {
  var ravkAssistantUpload: AssistantUploadBridge | undefined;
}

export type AssistantUploadBridge = ReturnType<typeof createAssistantUploadBridge>;

const TEXTS = {
  title: { zh: '上传到工作区', en: 'Upload to your workspace' },
  planning: { zh: '正在准备…', en: 'Preparing…' },
  blocked: { zh: '请先解决标出的问题。', en: 'Solve the marked problems first.' },
  upload: { zh: '上传', en: 'Upload' },
  overwrite: { zh: '仍然覆盖', en: 'Overwrite' },
  cancel: { zh: '取消', en: 'Cancel' },
  close: { zh: '关闭', en: 'Close' },
  done: { zh: '同事现在可以使用这个助手了。', en: 'Your colleagues can use this assistant now.' },
  changed: {
    zh: '同事改过这个助手。继续会覆盖他们的改动：',
    en: 'A colleague has changed this assistant. If you continue, you overwrite: ',
  },
} as const satisfies Record<string, Bilingual>;

const STAGES: Readonly<Record<'skills' | 'materials' | 'assistant', Bilingual>> = {
  skills: { zh: '正在上传技能…', en: 'Uploading the skills…' },
  materials: { zh: '正在上传资料…', en: 'Uploading the materials…' },
  assistant: { zh: '正在上传助手…', en: 'Uploading the assistant…' },
};

/**
 * Shows what an upload would do, and uploads the assistant if the user agrees. Settles when the
 * dialog is closed.
 */
export async function uploadAssistant(
  upload: AssistantUploadBridge,
  assistantId: string,
): Promise<void> {
  const list = createElement('ul', { className: 'plan' });
  const notice = createTextElement('p', TEXTS.planning, { role: 'status' });
  const go = createTextElement('button', TEXTS.upload, { type: 'button', hidden: true });
  const close = createTextElement('button', TEXTS.cancel, { className: 'plain' });
  const form = createElement(
    'form',
    { method: 'dialog' },
    createTextElement('h2', TEXTS.title),
    list,
    notice,
  );
  form.append(createElement('p', { className: 'actions' }, close, go));
  const dialog = createElement('dialog', {}, form);
  document.body.append(dialog);
  dialog.showModal();
  const endProgress = upload.onProgress((progress) => {
    if (progress.assistantId === assistantId) setTranslatedText(notice, STAGES[progress.stage]);
  });

  function show(plan: UploadPlan): void {
    list.replaceChildren(...plan.items.map(describe));
    go.hidden = plan.blocked;
    setTranslatedText(go, TEXTS.upload);
    if (plan.blocked) setTranslatedText(notice, TEXTS.blocked);
    else setTranslatedText(notice, describeAmount(plan.totals));
    go.onclick = () => run(plan, false);
  }

  async function run(plan: UploadPlan, force: boolean): Promise<void> {
    const { digest, items } = plan;
    const recreate = items.some(({ reason }) => reason === 'recreate');
    go.hidden = true;
    showResult(await upload.run({ assistantId, digest, force, recreate }), plan);
  }

  function showResult(result: UploadRunResult, plan: UploadPlan): void {
    if (result.kind === 'ok') {
      setTranslatedText(notice, TEXTS.done);
      setTranslatedText(close, TEXTS.close);
      return;
    }
    show(result.plan ?? plan);
    setTranslatedText(notice, stageFailureText(result, plan));
    if (result.reason !== 'assistant-changed') return;
    const changed = result.conflict?.changedFields ?? [];
    setTranslatedText(notice, withList(TEXTS.changed, changed.map(fieldName)));
    setTranslatedText(go, TEXTS.overwrite);
    go.hidden = false;
    go.onclick = () => run(plan, true);
  }

  const result = await upload.plan(assistantId);
  if (result.kind === 'ok') show(result.plan);
  else setTranslatedText(notice, uploadFailureText(result.reason));
  if (dialog.open) await new Promise((resolve) => dialog.addEventListener('close', resolve));
  endProgress();
  dialog.remove();
}

function describeAmount({ fileCount, byteSize }: UploadPlan['totals']): Bilingual {
  const size = `${Math.ceil(byteSize / 1000)} KB`;
  return {
    zh: `要上传 ${fileCount} 个文件，共 ${size}。`,
    en: `Files to upload: ${fileCount}, ${size} in total.`,
  };
}

function describe(item: UploadPlanItem): HTMLElement {
  const className = item.status === 'ok' ? 'quiet' : 'state';
  return createElement(
    'li',
    {},
    planName(item),
    ' ',
    createTextElement('span', planText(item), { className }),
  );
}

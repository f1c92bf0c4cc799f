/*
 * Lets a flow be edited in a form and saved. The draft from useFlowDraft is the shared state: as
 * long as it has no form, a page for loading and failures stands in, and once it has one the
 * editor opens. Edits go to draft.change and come back as a new form, from which a spec is built
 * for validation and for saving.
 */
import { FLOW_FILE } from '@velto/shared/flows/spec';
import { validateFlowInput } from '@velto/shared/flows/validation';
import { IconButton, Spinner } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { ArrowLeft, CircleAlert } from 'lucide-react';
import { useDeferredValue, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useActiveWorkspace, useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useModelChoices } from '../../../hooks/use-model-choices.ts';
import { Info_Badge } from '../../info/Info_Badge.tsx';
import { Info_Page, PageFailure } from '../../info/Info_Page.tsx';
import { Button } from '../../ui/button.tsx';
import { MarkdownFileEditorDialog } from '../../ui/editor/markdown-file-editor-dialog.tsx';
import { buildFlowSpec, type FlowForm } from '../form/flow-form.ts';
import { FlowProblems } from './FlowProblems.tsx';
import { FlowSimpleEditor } from './FlowSimpleEditor.tsx';
import { useFlowDraft } from './use-flow-draft.ts';

export interface FlowEditorProps {
  /** "new" for a blank flow. Another flow needs an editor of its own. */
  slug: string;
  onClose: () => void;
  /**
   * Gets the slug that draft.save returned, not the one the editor was opened with.
   */
  onSaved: (slug: string) => void;
}

type Editing = FlowEditorProps & { draft: ReturnType<typeof useFlowDraft> };

/**
 * Leaving goes through the draft: onClose runs only if discard resolves to a truthy value, and
 * otherwise the editor stays open.
 */
function BackButton({ draft, onClose }: Editing) {
  const { t } = useTranslation();
  return (
    <IconButton
      icon={<ArrowLeft />}
      label={t('common.back')}
      onClick={async () => (await draft.discard()) && onClose()}
    />
  );
}

/** No form stands in for a file that can't be read: saving it would wipe the file. */
function Unreadable(props: Editing) {
  const { t } = useTranslation();
  // Two cases end up here besides loading: the read failed, or the text was read but gave no form.
  const { read, fileProblem } = props.draft;
  const [isEditing, setEditing] = useState(false);
  const filePath = `${useActiveWorkspace()?.rootPath}/flows/${props.slug}/${FLOW_FILE}`;
  // Without the file's text there is only another try at reading it. With it, the raw file can be
  // opened and mended, and saving there reads it again, which may give the draft its form.
  return (
    <Info_Page loading={read.isLoading}>
      <Info_Page.Header title={props.slug} leadingAction={<BackButton {...props} />} />
      <PageFailure error={read.error ?? fileProblem ?? ''}>
        {read.value?.yaml === undefined ? (
          <Button variant="outline" onClick={read.reload}>
            {t('common.retry')}
          </Button>
        ) : (
          <Button variant="outline" onClick={() => setEditing(true)}>
            {t('flows.editor.editFile')}
          </Button>
        )}
      </PageFailure>
      <MarkdownFileEditorDialog
        open={isEditing}
        filePath={filePath}
        title={FLOW_FILE}
        onSaved={read.reload}
        onClose={() => setEditing(false)}
      />
    </Info_Page>
  );
}

/**
 * The form is passed beside the draft, where it may be missing, so that in here it is certain to
 * exist.
 */
function OpenFlow({ form, ...props }: Editing & { form: FlowForm }) {
  const { t } = useTranslation();
  const { draft, onSaved } = props;
  const { activeWorkspaceId } = useAppShellContext();
  const { groups, defaultModel } = useModelChoices();
  // Validation follows a deferred copy, so that a long check doesn't hold up typing. The errors
  // may trail the form for a moment; save reads the form itself and so includes the latest input.
  const settled = useDeferredValue(form);
  const validation = useMemo(() => validateFlowInput(buildFlowSpec(settled)), [settled]);
  // The badge in the header moves the focus to this element, which needs its tabIndex of -1 to
  // accept it without becoming a stop for the Tab key.
  const problems = useRef<HTMLDivElement>(null);
  const save = async () => {
    // Without a slug in return the editor stays as it is, and onSaved isn't called.
    const slug = await draft.save(buildFlowSpec(form));
    if (slug) onSaved(slug);
  };
  // An untouched draft keeps quiet about its errors, so a blank flow doesn't open with complaints,
  // but Save is disabled by them all the same. It is disabled during saving too, so a second click
  // can't start another save.
  const actions = (
    <div className="flex items-center gap-2">
      {!validation.valid && !draft.isUntouched && (
        <button type="button" onClick={() => takeFocus(problems.current)}>
          <Info_Badge color="destructive" icon={<CircleAlert className="size-3" />}>
            {t('flows.editor.errorCount', { total: validation.errors.length })}
          </Info_Badge>
        </button>
      )}
      <Button size="sm" disabled={!validation.valid || draft.isSaving} onClick={() => void save()}>
        {draft.isSaving && <Spinner />}
        {t('common.save')}
      </Button>
    </div>
  );
  // The flow's own default model comes before the general one as the fallback. The inert wrapper
  // is laid out as if it weren't there, while the header stays outside it and can still be used
  // during saving.
  return (
    <Info_Page>
      <Info_Page.Header
        title={form.title || t('flows.editor.untitledFlow')}
        leadingAction={<BackButton {...props} />}
        actions={actions}
      />
      <Info_Page.Content>
        {/* What is typed once it is on its way would go with the page. */}
        <div inert={draft.isSaving} className="contents">
          <FlowSimpleEditor
            form={form}
            onChange={draft.change}
            modelGroups={groups}
            fallbackModel={form.defaultModel ?? defaultModel}
            workspaceId={activeWorkspaceId}
          />
        </div>
        <div ref={problems} tabIndex={-1}>
          {!draft.isUntouched && <FlowProblems {...validation} />}
        </div>
      </Info_Page.Content>
    </Info_Page>
  );
}

export function FlowEditor(props: FlowEditorProps) {
  // The draft is held above both pages, so it survives the change from one to the other when a
  // reload brings a form.
  const draft = useFlowDraft(useAppShellContext().activeWorkspaceId, props.slug);
  return draft.form ? <OpenFlow {...props} draft={draft} form={draft.form} /> : <Unreadable {...props} draft={draft} />;
}

package com.korvane.skyloom.kyx.typeTree.impl;

import com.korvane.skyloom.kyx.typeTree.jni.StructComponent;
import com.korvane.skyloom.kyx.typeTree.jni.StructControlChar;
import com.korvane.skyloom.kyx.typeTree.jni.StructDateTimeAttributes;
import com.korvane.skyloom.kyx.typeTree.jni.StructImpliedAttributes;
import com.korvane.skyloom.kyx.typeTree.jni.StructMember;
import com.korvane.skyloom.kyx.typeTree.jni.StructNumberAttributes;
import com.korvane.skyloom.kyx.typeTree.jni.StructTextAttributes;
import com.korvane.skyloom.kyx.typeTree.jni.StructTypeInfo;
import java.util.concurrent.ExecutionException;
import java.util.concurrent.FutureTask;
import org.apache.xerces.xs.XSModel;

/**
 * Turns XML schemas into type trees. The store asks it for the tree of a schema, and would ask it about trees that it
 * keeps itself; it keeps none, so all those questions have no answer.
 */
public final class TypeTreeRegistryImpl {
    private static final long STACK = 256L << 20;

    /** Answers the handle of a new tree in the store. Schemas may lie deep, so a thread with room for that reads them. */
    public int OpenTypeDB(String path, int access) throws SchemaException, InterruptedException {
        FutureTask<Integer> reading = new FutureTask<>(() -> makeTree(path));
        new Thread(null, reading, "schema", STACK).start();
        try {
            return reading.get();
        } catch (ExecutionException e) {
            if (e.getCause() instanceof SchemaException wrong) throw wrong;
            throw new SchemaException(String.valueOf(e.getCause()));
        }
    }

    private static int makeTree(String path) throws SchemaException {
        XSModel model = SchemaFiles.load(path);
        return TreeWriter.write(SchemaModel.read(model), SchemaFiles.filesOf(model, path));
    }

    public boolean CloseTypeDB(int tree) {
        return false;
    }

    public int GetLastError(int tree) {
        return 0;
    }

    public String GetErrorMessage(int code) {
        return null;
    }

    public int GetLastWarning(int tree) {
        return 0;
    }

    public String GetWarningMessage(int code) {
        return null;
    }

    public int GetRootTypeHandle(int tree) {
        return 0;
    }

    public int GetTypeHandle(int tree, String path) {
        return 0;
    }

    public int GetTypeHandleFromComponent(int tree, int group, String name, boolean check) {
        return 0;
    }

    public int GetMaxHType(int tree) {
        return 0;
    }

    public int GetTypeCount(int tree) {
        return 0;
    }

    public int GetSubTypeCount(int tree, int type) {
        return 0;
    }

    public String GetTreeFileName(int tree) {
        return null;
    }

    public int GetCommentHandle(int tree, int type) {
        return 0;
    }

    public int GetComponentCount(int tree, int type) {
        return 0;
    }

    public String GetComponentName(int tree, int type, int position) {
        return null;
    }

    public StructComponent GetComponent(int tree, int type, int position) {
        return null;
    }

    public int GetParentType(int tree, int type) {
        return 0;
    }

    public int GetFirstSubType(int tree, int type) {
        return 0;
    }

    public int GetMemberCount(int tree, int type) {
        return 0;
    }

    public StructMember GetMember(int tree, int type, int position) {
        return null;
    }

    public int GetNextSiblingType(int tree, int type) {
        return 0;
    }

    public String GetTypeName(int tree, int type) {
        return null;
    }

    public String GetPathName(int tree, int type) {
        return null;
    }

    public String GetReversePathName(int tree, int type) {
        return null;
    }

    public StructTypeInfo GetTypeInfo(int tree, int type) {
        return null;
    }

    public String GetTypeString(int tree, int type, int kind) {
        return null;
    }

    public byte[] GetTypeXmlNames(int tree, int type, byte order) {
        return null;
    }

    public StructTextAttributes GetTextAttributes(int tree, int type) {
        return null;
    }

    public StructNumberAttributes GetNumberAttributes(int tree, int type) {
        return null;
    }

    public StructDateTimeAttributes GetDateTimeAttributes(int tree, int type) {
        return null;
    }

    public StructImpliedAttributes GetImpliedAttributes(int tree, int type) {
        return null;
    }

    public StructControlChar GetControl(int tree, int type, short kind) {
        return null;
    }
}
